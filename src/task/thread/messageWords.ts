import { lowerFirst } from "../../lib/shortTexts.js";
import type { ChatMessage } from "../../project/projectRecord.js";
import { taskPanelCopy } from "../../project/taskPanelCopy.js";

/** Formats the stored text of messages for display. */

/**
 * The speaker, the context and the time. Parts that were stored in capitals are shown as ordinary
 * names.
 */
export function speakerLabel(label: string): string {
  return label.split(" · ").map(segmentName).join(" · ");
}

const SPEAKERS: Readonly<Record<string, string>> = { you: "You", corvane: "Ostrand" };
const KEPT_WORDS: ReadonlySet<string> = new Set(
  "AI AM API BYO HIPAA IPC JWT PM Q1 Q2 Q3 Q4".split(" "),
);

function segmentName(segment: string): string {
  const speaker = SPEAKERS[segment.toLowerCase()];
  if (speaker) return speaker;
  if (!/[A-Z]/.test(segment) || segment !== segment.toUpperCase()) return segment;
  return segment.replace(/[A-Z0-9]+/g, (word) => {
    if (KEPT_WORDS.has(word)) return word;
    const lower = word.toLowerCase();
    return lower.charAt(0).toUpperCase() + lower.slice(1);
  });
}

interface SourceNotice {
  title: string;
  detail?: string;
}

const SOURCE_PHRASE = /^(?:mission|task) source(?: (?:set|updated|cleared))?:?/i;

/** A change of the source is shown on one line. Null if the message is about something else. */
export function sourceChangeNotice({
  role,
  label,
  body,
}: Pick<ChatMessage, "role" | "label" | "body">): SourceNotice | null {
  const isOne = /source context|source updated/i.test(label) || SOURCE_PHRASE.test(body.trim());
  // The operator's own words can begin in the same way.
  if (!isOne || role === "operator") return null;
  const [first = "", detail] = body
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);
  const withDetail = detail !== undefined && { detail };
  if (/cleared/i.test(first)) return { title: "Source cleared", ...withDetail };
  const kind = first.replace(SOURCE_PHRASE, "").trim();
  return {
    title: kind
      ? `${kind.charAt(0).toUpperCase()}${kind.slice(1).toLowerCase()} attached`
      : "Source attached",
    ...withDetail,
  };
}

/** If an artifact has a longer text, it is shown only in the right pane. */
export const SHOWN_BESIDE_ARTIFACT = 220;

interface ReviewButton {
  label: string;
  title: string;
  state: "running" | "ready" | "checking" | "sign-in";
}

const READY_TITLE = taskPanelCopy.hostedReviewTitle;
const NEXT_TITLE =
  "Ask for a hosted platform review on the current prompt and attached source. Local agent handoffs are optional in the desktop app.";

export function hostedReviewButton(
  isRunning: boolean,
  authConfigured: boolean | null,
  isNextMove: boolean,
): ReviewButton {
  const readyTitle = isNextMove ? NEXT_TITLE : READY_TITLE;
  const label = "Ask Ostrand";
  if (isRunning) return { label: "Reviewing...", title: readyTitle, state: "running" };
  if (authConfigured) return { label, title: readyTitle, state: "ready" };
  if (authConfigured === null) {
    return { label, title: "Checking your Ostrand sign-in…", state: "checking" };
  }
  const toReview = lowerFirst(label);
  return {
    label: `Sign in to ${toReview}`,
    title: `Sign in to Ostrand to ${toReview}. Your installed agent apps keep working without it.`,
    state: "sign-in",
  };
}
