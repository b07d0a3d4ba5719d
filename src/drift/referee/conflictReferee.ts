/**
 * When two agents changed the same files, lets a model from a third company read both returns. The
 * service can only compare a return with decisions, so the earlier return is sent as if it were the
 * decision.
 */
import type { AgentProfile } from "../../../common/agents/agents.js";
import {
  agentModelVendors,
  REFEREE_NOT_NAMED_MESSAGE,
} from "../../../common/agents/agentVendors.js";
import type { TavrinBridge } from "../../../common/bridge.js";
import { type DriftCompareResult, quoteFrom } from "../../../common/hosted/referee.js";
import { addTo } from "../../../common/lib/groups.js";
import { withoutSecrets } from "../../../common/lib/redaction.js";
import { projectIdsOf } from "../../lanes/boundaryScope.js";
import { plainErrorText } from "../../lib/errorTexts.js";
import { countNoun } from "../../lib/shortTexts.js";
import { type ConflictSide, conflictInWindow, type FileConflict } from "../fileConflicts.js";
import type { RefereeLabel } from "../refereeLabels.js";
import { askReferee } from "./askReferee.js";
import { companyLabel, pickRefereeVendor } from "./refereeChoice.js";
import { removedPassagesText } from "./refereeTexts.js";

type Profiles = readonly AgentProfile[] | null | undefined;

/**
 * Either the parts of a request or the reason why there is none. `unknownAgents` is set only for
 * `unknown-vendor`.
 */
type ConflictRefereeRequest =
  | {
      ok: true;
      primaryVendor: string;
      decisions: readonly { summary: string }[];
      agentReturn: string;
      /** The companies of both agents' models. */
      agentVendors: readonly string[];
    }
  | {
      ok: false;
      reason: "unknown-vendor" | "no-text" | "no-independent-referee";
      text: string;
      unknownAgents?: readonly string[];
    };

export interface ConflictRefereeVerdict {
  /** `not-checked`: no referee has read the returns. */
  status: "verdict" | "not-checked";
  /**
   * `not_established` also stands for a reading with removed passages, so only `status` tells
   * whether a referee answered.
   */
  label: RefereeLabel;
  refereeVendor?: string;
  evidence?: readonly {
    claim: string;
    /** About the later return. */
    agentSide: string;
    /** About the earlier one. */
    refereeSide: string;
  }[];
  text: string;
  /** When the check began. */
  at: string;
}

/**
 * The earlier return goes out as a decision summary and so gets far less room than the later one.
 */
const SUMMARY_MAX_CHARS = 1000;
const RETURN_MAX_CHARS = 20_000;
const EVIDENCE_ITEMS = 3;
const NOT_INDEPENDENT_PAIR_TEXT =
  "Not used: the referee that answered is from the same company as one of the agents, so its answer isn't independent.";

/**
 * Builds the request without sending it, so `groupRefereeSkipNotes` can also use it to learn why a
 * pair can't be checked. The first reason found wins: unknown company, then missing text, then no
 * independent referee.
 */
export function conflictRefereeRequest(
  { sides, paths }: FileConflict,
  profiles: Profiles,
): ConflictRefereeRequest {
  // The order of `sides` matters: the first is sent as the decision, the second as the return to
  // be judged.
  const [earlier, later] = sides;
  const companiesOf = ({ agent }: ConflictSide) => agentModelVendors(agent, profiles);
  // One agent without a known company is enough to refuse, because independence from it couldn't
  // be shown. If both are unknown, both are named.
  const unknownAgents = sides.filter((side) => companiesOf(side).length === 0);
  if (unknownAgents.length > 0) {
    return { ...refusal("unknown-vendor"), unknownAgents: unknownAgents.map(({ agent }) => agent) };
  }
  if (sides.some((side) => sideText(side) === "")) return refusal("no-text");
  const agentVendors = [...new Set([...companiesOf(earlier), ...companiesOf(later)])];
  // The later agent's companies come first, since its return is the one being judged. The name
  // picked is that of an agent's company and not the referee's: for an agent on `anthropic` the
  // tests expect `anthropic`.
  const candidates = [...companiesOf(later), ...companiesOf(earlier)];
  const primaryVendor = pickRefereeVendor(agentVendors, candidates);
  if (primaryVendor === undefined) return refusal("no-independent-referee");
  const said = (side: ConflictSide) => `${side.taskId} (${side.agent}): ${sideText(side)}`;
  // The texts are cut after they are put together. If the later one exceeds its limit, the list of
  // files at its end is lost first.
  return {
    ok: true,
    primaryVendor,
    decisions: [{ summary: cutTo(said(earlier), SUMMARY_MAX_CHARS) }],
    agentReturn: cutTo(`${said(later)}\nFiles both changed: ${paths.join(", ")}`, RETURN_MAX_CHARS),
    agentVendors,
  };
}

/**
 * Reads `refereeSkipTexts`, which is declared further down, so it must not be called while the
 * module is still loading.
 */
function refusal(reason: "unknown-vendor" | "no-text" | "no-independent-referee") {
  return { ok: false, reason, text: refereeSkipTexts[reason].one } as const;
}

/** Cached for each return, because the texts are needed each time the conflicts are checked. */
const sideTexts = new WeakMap<ConflictSide, string>();

/**
 * The cache goes by object identity. A side changed in place would keep its old text, so a new
 * text needs a new object.
 */
function sideText(side: ConflictSide): string {
  const known = sideTexts.get(side);
  // Compared with undefined because an empty text is a valid cached result.
  if (known !== undefined) return known;
  const [said, goesOn] = [side.verdict?.trim(), side.next?.trim()];
  // Missing or blank parts drop out: "Done" and "add tests" give "Done Next: add tests", and a
  // verdict alone gives just "Done". Secrets are removed before caching, so requests and quotes
  // use the same text.
  const text = withoutSecrets([said, goesOn && `Next: ${goesOn}`].filter(Boolean).join(" "));
  sideTexts.set(side, text);
  return text;
}

/** Who wrote these words of a referee's finding, and their whole sentence. Null if neither did. */
export function authorOf(
  words: string,
  sides: readonly ConflictSide[],
): { side: ConflictSide; quote: string } | null {
  // If both sides contain the words, the earlier return is named, because it comes first.
  for (const side of sides) {
    const quote = quoteFrom(sideText(side), words);
    if (quote) return { side, quote };
  }
  return null;
}

/**
 * The ellipsis counts towards the limit: 1200 characters with a limit of 1000 become at most 999
 * and the "…".
 */
function cutTo(text: string, limit: number): string {
  return text.length > limit ? `${text.slice(0, limit - 1).trimEnd()}…` : text;
}

// Asking a referee

interface ConflictCheck {
  conflict: FileConflict;
  /** `auto`: the check started without the operator. */
  origin: "auto" | "manual";
  bridge: Pick<TavrinBridge, "driftCompare">;
  profiles: Profiles;
}

/** Never throws. If something goes wrong, the verdict says why nothing was checked. */
export async function runConflictReferee({
  conflict,
  origin,
  bridge,
  profiles,
}: ConflictCheck): Promise<{ verdict: ConflictRefereeVerdict; result?: DriftCompareResult }> {
  const at = new Date().toISOString();
  const request = conflictRefereeRequest(conflict, profiles);
  // There is no `result`, because nothing was sent. `checkConflict` stores this verdict and marks
  // the pair as completed.
  if (!request.ok) return { verdict: notChecked(request.text, at) };
  const { primaryVendor, agentVendors, decisions, agentReturn } = request;
  try {
    // The companies of both agents are to be avoided, not only the one named as primary. `origin`
    // is left out when the operator started the check.
    const result = await askReferee(
      bridge,
      {
        primaryVendor,
        avoidVendors: agentVendors,
        decisions,
        agentReturn,
        ...(origin === "auto" && { origin }),
      },
      conflictProjectIds(conflict),
    );
    // The raw result goes along because `checkConflict` needs its `code` to recognise a check that
    // a boundary held, which it doesn't store.
    return { verdict: conflictRefereeVerdict(result, at), result };
  } catch (error) {
    const text = `Not checked: the referee could not be reached (${plainErrorText(error)}).`;
    return { verdict: notChecked(text, at) };
  }
}

/**
 * Takes the projects of both tasks, since the request contains text from both returns.
 */
export function conflictProjectIds({ sides }: FileConflict): string[] {
  return projectIdsOf(sides.map(({ taskId }) => taskId));
}

function notChecked(text: string, at: string): ConflictRefereeVerdict {
  return { status: "not-checked", label: "not_established", text, at };
}

function conflictRefereeVerdict(result: DriftCompareResult, at: string): ConflictRefereeVerdict {
  if (!result.ok) return notChecked(whyNotChecked(result), at);
  const { contradictions, refereeVendor, passagesRemoved } = result;
  const read = `A referee from ${companyLabel(refereeVendor)} read both agents' reports`;
  // Counts all contradictions, while `evidence` keeps only the first three. With five, the text
  // says five and three are listed.
  const count = contradictions.length;
  // A contradiction decides the label even if passages were removed. Without one, removed passages
  // give `not_established`, because the referee didn't see everything; only a full reading gives
  // `supported`.
  return {
    status: "verdict",
    label: count > 0 ? "conflicts" : passagesRemoved > 0 ? "not_established" : "supported",
    refereeVendor,
    evidence: contradictions
      .slice(0, EVIDENCE_ITEMS)
      .map(({ claim, agent_side: agentSide, referee_side: refereeSide }) => ({
        claim,
        agentSide,
        refereeSide,
      })),
    text: [
      count === 0
        ? `${read} and found no conflict with evidence. That isn't a claim either change is correct.`
        : `${read}: ${countNoun(count, "conflict")} with evidence.`,
      removedPassagesText(passagesRemoved),
    ]
      .filter(Boolean)
      .join(" "),
    at,
  };
}

function whyNotChecked({ code, message }: Extract<DriftCompareResult, { ok: false }>): string {
  // For other failures the service's own message is shown, or a general sentence if that is blank.
  // The code handled below means that an answer came but can't be used.
  if (code !== "referee_not_independent") {
    return `Not checked: ${message.trim() || "the referee could not check these returns."}`;
  }
  // The whole message is compared, so this works only while the refusal is made with the same
  // constant.
  return message === REFEREE_NOT_NAMED_MESSAGE
    ? "Not used: we couldn't confirm the referee was from a company other than both agents'."
    : NOT_INDEPENDENT_PAIR_TEXT;
}

// Why some pairs aren't checked

/** In the order in which the notes are listed. `which` names the pairs if there are several. */
const refereeSkipTexts = {
  "unknown-vendor": {
    one: "We couldn't tell which company's model one of these agents uses, so no independent referee can be chosen. Nothing was checked.",
    some: (which: string) =>
      `For ${which}, we couldn't tell which company's model one of the agents uses, so no independent referee can be chosen. Nothing was checked for them.`,
  },
  "no-independent-referee": {
    one: "No referee from a company other than both agents' could be chosen. Nothing was checked.",
    some: (which: string) =>
      `For ${which}, no referee from a company other than both agents' could be chosen. Nothing was checked for them.`,
  },
  "no-text": {
    one: "One of the returns has no text for a referee to read. Nothing was checked.",
    some: (which: string) =>
      `For ${which}, one of the returns has no text for a referee to read. Nothing was checked for them.`,
  },
  "unconfirmed-repo": {
    one: "Not checked automatically: Ostrand couldn’t tell whether both agents worked in the same repository.",
    some: (which: string) =>
      `For ${which}, no automatic check runs: Ostrand couldn’t tell whether both agents worked in the same repository.`,
  },
  "old-pair": {
    one: "Not checked automatically: the later of these returns is more than 14 days old.",
    some: (which: string) =>
      `For ${which}, no automatic check runs: the later return is more than 14 days old.`,
  },
} as const;

type SkipReason = keyof typeof refereeSkipTexts;
/**
 * The keys keep the order in which they are written above, so moving an entry there moves its
 * note. The cast is needed because `Object.keys` returns plain strings.
 */
const SKIP_REASONS = Object.keys(refereeSkipTexts) as SkipReason[];

/**
 * Without `autoLive`, only reasons that rule out any check are noted, not those that concern
 * automatic checks alone.
 */
interface SkipNoteOptions {
  needsNote?: (conflict: FileConflict) => boolean;
  /** Set if automatic checks may run, or wait only for the operator's permission. */
  autoLive?: { now: number } | null;
  nameOf?: (conflict: FileConflict) => string;
  profiles?: Profiles;
}

export interface SkipNotes {
  /** Reasons that apply to only one pair, by its key. */
  byKey: ReadonlyMap<string, string>;
  shared: readonly string[];
  /** Agents whose company the operator can declare. */
  unknownAgents: readonly string[];
}

/**
 * Sorts the pairs by the reason that stops their check. A reason with one pair becomes a note
 * under that pair's key, and one with several becomes a single shared note. Of three pairs, one
 * without text and two too old give one note of each kind.
 */
export function groupRefereeSkipNotes(
  conflicts: readonly FileConflict[],
  { needsNote = () => true, autoLive, nameOf, profiles }: SkipNoteOptions = {},
): SkipNotes {
  const byReason = new Map<SkipReason, FileConflict[]>();
  const unknownAgents = new Map<string, string>();
  for (const conflict of conflicts.filter(needsNote)) {
    const request = conflictRefereeRequest(conflict, profiles);
    // What rules out every check comes first. Only a pair that could be sent is tested for the
    // automatic rules.
    const reason = request.ok ? autoSkipReason(conflict, autoLive) : request.reason;
    if (!reason) continue;
    addTo(byReason, reason, conflict);
    for (const agent of request.ok ? [] : (request.unknownAgents ?? [])) {
      const name = agent.trim();
      const key = name.toLowerCase();
      // Names that differ only in case or outer spaces count as one agent, and the first spelling
      // is kept: " Claude" and "claude" give "Claude".
      if (name !== "" && !unknownAgents.has(key)) unknownAgents.set(key, name);
    }
  }
  const byKey = new Map<string, string>();
  const shared: string[] = [];
  // Goes through the fixed list and not through `byReason`, whose order depends on which pair came
  // first.
  for (const reason of SKIP_REASONS) {
    const held = byReason.get(reason) ?? [];
    const [first] = held;
    if (held.length === 1 && first) byKey.set(first.key, refereeSkipTexts[reason].one);
    if (held.length > 1) {
      // The total includes pairs that `needsNote` left out, so the note says "all" only if the
      // reason applies to every pair passed in.
      shared.push(refereeSkipTexts[reason].some(whichOf(held, conflicts.length, nameOf)));
    }
  }
  return { byKey, shared, unknownAgents: [...unknownAgents.values()] };
}

function autoSkipReason(
  conflict: FileConflict,
  autoLive: SkipNoteOptions["autoLive"],
): SkipReason | undefined {
  if (!autoLive) return undefined;
  // Tested before the age, so an old pair from an unconfirmed repository gets this reason.
  if (conflict.workspace !== "same") return "unconfirmed-repo";
  return conflictInWindow(conflict, autoLive.now) ? undefined : "old-pair";
}

function whichOf(
  held: readonly FileConflict[],
  total: number,
  nameOf: SkipNoteOptions["nameOf"],
): string {
  // Called only for two or more pairs. Two of two give "both of these", three of three "all 3 of
  // these", and two of five "2 of these", followed by their names if `nameOf` is given.
  if (held.length === total) return total === 2 ? "both of these" : `all ${total} of these`;
  return `${held.length} of these${nameOf ? ` (${held.map(nameOf).join(", ")})` : ""}`;
}
