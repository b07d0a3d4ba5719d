/**
 * Holds the wording of the consent question, of the notes that follow an answer and of the switch
 * in the settings. What is shared is described once and inserted into both the question and the
 * settings, so the two can't differ. It makes promises about what track records and has to change
 * along with it.
 */
const WHAT_IS_SHARED =
  "event names, coarse buckets, when it happened, a random install id and a per-event id. Never a path, a title, a decision, agent output, a hash or an email: the code refuses those values before they are recorded.";

export const usageConsentTexts = {
  question: "Share usage events?",
  body: `Which controls were used — ${WHAT_IS_SHARED}`,
  accept: "Share usage events",
  decline: "No thanks",
  acceptedNote: "Sharing usage events. You can turn this off in Settings at any time.",
  declinedNote: "Not sharing usage events. You can turn this on in Settings at any time.",
  couldNotSaveNote:
    "That answer could not be saved on this machine, so nothing was changed and usage events stay off. Settings has the same choice.",
} as const;

export const usageEventsSwitchLabel =
  "Share usage events (what was clicked, never what was written)";
export const usageEventsDescription = `Off by default. When on, Ostrand keeps a list of which controls were used — ${WHAT_IS_SHARED}`;
