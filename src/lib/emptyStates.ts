/** The texts shown in each list that has no entries yet. */
export interface EmptyStateCopy {
  /**
   * Filled in for each entry below, whereas three of them leave the body empty.
   */
  title: string;
  /** May be empty. */
  body: string;
  /** The label of the main button. */
  action?: string;
  /** The label of a second, less prominent button. */
  secondary?: string;
}

/**
 * The button label of three entries below. The body of `record` spells the same words out by hand,
 * so a new label has to be changed there too.
 */
export const newTaskLabel = "New task";
/**
 * Shared by three entries. The words in brackets are what tells the operator that the example
 * doesn't come from his own record.
 */
const EXAMPLE = "See an example catch (sample data)";

/**
 * `satisfies` checks each entry without widening the type, so a misspelt list name doesn't
 * compile, which a Record<string, EmptyStateCopy> annotation would allow. It also means that
 * `action` exists only on entries that have one: reading it from `disputes` is a compile error.
 * These are texts alone, and nothing here ties a button to what it does, so a changed label must
 * still fit the place that shows it. Some texts name other labels, such as "My work" and "Verify
 * chain", and have to change along with them.
 */
export const emptyStates = {
  myWork: {
    title: "Nothing recorded yet.",
    body: "Give an agent a task and it shows up here — asked, working, returned, or accepted. Nothing appears that isn't on the record.",
    action: newTaskLabel,
    secondary: EXAMPLE,
  },
  agentRuns: {
    title: "No agent is running.",
    body: "Start a task from My work and its output appears here live. The record keeps what the agent reported, separately from what you watch here.",
    action: newTaskLabel,
  },
  agentRunsRail: { title: "No runs on this board yet.", body: "" },
  record: {
    title: "No tasks or project returns on this board yet.",
    body: "Tasks you make with New task are listed here, one row for each task file, beside the returns of your most recent project. Verify chain checks the board's event log, and an empty log is not a checked one.",
    action: "Verify chain",
  },
  recordFiltered: { title: "No records match these filters.", body: "", action: "Clear filters" },
  recordUnselected: {
    title: "Select a record to read it in full.",
    body: "You'll see its body, the bundle attached at dispatch, and the links to the records before and after it.",
  },
  standingRules: {
    title: "No standing rules yet.",
    body: "Write rules that settle disputes into .md files in the folder below, for example \"## Auth uses sessions\". Prior decisions come after them; anything else comes back to you. Agents don't get these files: write rules for them into the repository's AGENTS.md.",
    action: "Open the canon folder",
  },
  disputes: {
    title: "No disputes filed.",
    body: "When two agents disagree, file it here. The answer is settled against your rules and written to the record.",
  },
  driftPick: {
    title: "Check a return against your decisions.",
    body: "Pick a task with a return. Ostrand flags a return that brings back something your recorded decisions ruled out, and quotes both sides. This is a local text check.",
    action: "Pick a task",
    secondary: EXAMPLE,
  },
  driftNoReturns: {
    title: "No returns to check yet.",
    body: "A return has to land on the record first.",
    action: "Go to My work",
    secondary: EXAMPLE,
  },
  connectedAppsNoFolder: {
    title: "Connect a board folder to see your agents.",
    body: "One click creates the folder and wires the agents, the same as first run.",
    action: "Connect my agents",
  },
  board: {
    title: "No tasks on this board yet.",
    body: "Every row here is a real task on the record — never a fixture.",
    action: newTaskLabel,
  },
  railRecent: { title: "No tasks yet.", body: "" },
} as const satisfies Record<string, EmptyStateCopy>;
