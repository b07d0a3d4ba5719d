/** A roadmap like those of the planner, with a few empty and invalid parts. */
export const ROADMAP = {
  id: "r-1",
  ideaSummary: "A shop",
  workflow: "build",
  nextAction: "",
  generatedAt: "2026-03-02T10:00:00.000Z",
  clarifyingQuestions: [" Which country? ", " "],
  suggestedAgents: [],
  risks: [{ id: "1", title: "Payments", severity: "High", mitigation: "Sandbox" }, { id: "2" }],
  milestones: [
    { id: "m1", title: "One", detail: "First", state: "active", owner: " CORVANE " },
    { id: "m2", title: "Two", detail: "Second", state: "blocked" },
  ],
  product: { goal: " ", successCriteria: "It sells", assumptions: [], constraints: [] },
  mvp: { scope: "", firstSlice: { title: "Cart", tasks: ["add", "remove"], owner: "codex" } },
};
