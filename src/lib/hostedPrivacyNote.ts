/** Shown wherever hosted features are offered or sold. */
export const hostedPrivacyNote =
  "Hosted planning is off for now. When you ask Ostrand or run the referee, the task or the agent’s report is sent to Ostrand’s AI service to answer it. Signing in contacts Ostrand too. The agents themselves run with the tools on your computer.";
