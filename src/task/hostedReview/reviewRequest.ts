/*
 * Collects the parts of a project that a hosted review may see and joins them into one prompt of
 * limited length. Secrets are removed first, then the prompt is laid out once with an empty
 * request to measure how much room is left, and once more with the request cut to that room. The
 * helpers below word the source and the roadmap, including what to say when either is absent.
 */
import type { FleetReviewRequest } from "../../../common/hosted/hostedReviews.js";
import { withoutSecrets } from "../../../common/lib/redaction.js";
import { ownPlan } from "../../project/generatedRoadmap.js";
import type { ProjectPlan, ProjectRecord, ProjectSource } from "../../project/projectRecord.js";
import {
  clipReviewText,
  hostedReviewPromptLimit,
  RECENT_MESSAGES,
  recentConversationText,
  serializeCanonForReview,
} from "./conversationText.js";

/**
 * Builds the request for a hosted review. It contains everything that the service learns about a
 * project.
 */
export function buildHostedReviewRequest(
  { id, workflow, ...project }: ProjectRecord,
  /** What the operator asks for. If blank, the project's title is used. */
  ask: string,
): FleetReviewRequest {
  // Redaction has to come before any clipping: a key cut in half might no longer be recognized,
  // and its first part would be sent. Slicing the chat beforehand does no harm, since it drops
  // whole messages.
  const { title, subtitle, source, plan, canon, chat } = withoutSecrets({
    title: project.title,
    subtitle: project.subtitle,
    source: project.source,
    plan: ownPlan(project),
    canon: project.canon,
    chat: project.chat.slice(-RECENT_MESSAGES),
  });
  const decisions = serializeCanonForReview({ id, canon });
  // A function, because the prompt is built twice, first around an empty request and then around
  // the final one.
  const promptFor = (request: string) =>
    [
      ["Ostrand hosted review request."],
      ["Mission:", `Title: ${title}`, `Workflow: ${workflow}`, subtitle && `Subtitle: ${subtitle}`],
      ["Operator request:", request],
      ["Source:", ...sourceLines(source)],
      ["Current roadmap and proof gates:", roadmapReviewContext(plan)],
      ...(decisions ? [["Recorded decisions (canon):", decisions]] : []),
      ["Recent conversation:", recentConversationText(chat)],
      ["Review task:", REVIEW_TASK],
    ]
      .map((lines) => lines.filter((line) => line !== "").join("\n"))
      .join("\n\n");

  // The request is shortened, so that a pasted log can't push out the instructions for the
  // reviewer.
  const room = hostedReviewPromptLimit - promptFor("").length - "\n...".length;
  // The filter drops an empty request together with its line break, so the room leaves space for
  // "\n" as well as the dots. If the other parts take 8,000 characters, the room is 39,996, and a
  // longer request gives 8,000 + 1 + 39,996 + 3 = 48,000. A negative room becomes 0, because
  // `slice` would count it from the end of the text.
  const request = clipReviewText(withoutSecrets(ask.trim()) || title, Math.max(room, 0));
  // The clip of the prompt takes effect only if the other parts nearly fill or exceed the limit by
  // themselves. It then cuts from the end, where the instructions stand.
  return {
    missionId: id,
    workflow,
    prompt: clipReviewText(promptFor(request), hostedReviewPromptLimit),
    ...(source && {
      sourceKind: source.kind,
      sourceTarget: source.target,
      ...(source.context && { sourceContext: source.context }),
    }),
  };
}

const REVIEW_TASK = [
  "Produce a complete, actionable engineering review for this Ostrand mission.",
  "Call out blockers, missing evidence, implementation risks, security/privacy concerns, cost or provider risks, and the next concrete action.",
  "When source snippets are provided, cite filenames or quoted snippets from the attachment.",
  "Do not claim that local Claude, Codex, Cursor, Copilot, or desktop agents have run unless the conversation explicitly includes returned local-agent evidence.",
  "If deeper local evidence is needed, say exactly which local handoff or file-level check should run next.",
].join(" ");

/**
 * The context itself isn't quoted here. It goes out in `sourceContext`, so it takes no room from
 * the prompt.
 */
function sourceLines(source: ProjectSource | undefined): string[] {
  if (!source) return ["No source is attached."];
  const { kind, target, notes, context } = source;
  return [
    `Kind: ${kind}`,
    `Target: ${target}`,
    ...(notes ? [`Notes: ${notes}`] : []),
    context
      ? "A sampled source-context attachment is included separately. Treat it as a capped sample, not the full repository."
      : "No sampled source-context attachment is available.",
  ];
}

/**
 * Answers one joined string, not a list, so its blank lines survive. As separate entries they
 * would be removed by the filter that drops empty lines from the prompt.
 */
function roadmapReviewContext(plan: ProjectPlan | undefined): string {
  if (!plan) {
    return [
      "No roadmap has been generated for this project yet.",
      "Review the mission, source, and conversation; then call out the roadmap gaps that must be filled before implementation or audit work proceeds.",
    ].join("\n");
  }
  const { headline, summary, nextMove, roadmap, proofGates } = plan;
  return [
    `Headline: ${headline}`,
    `Summary: ${summary}`,
    `Next move: ${nextMove}`,
    "",
    "Roadmap:",
    entryLines(roadmap) || "No roadmap phases.",
    "",
    "Proof gates:",
    entryLines(proofGates) || "No proof gates.",
  ].join("\n");
}

function entryLines(entries: readonly { title: string; state: string; detail: string }[]): string {
  // Numbers start at 1, as in "1. Title [state] - detail". An empty list gives "", which lets the
  // caller put its own sentence there.
  return entries
    .map(({ title, state, detail }, index) => `${index + 1}. ${title} [${state}] - ${detail}`)
    .join("\n");
}
