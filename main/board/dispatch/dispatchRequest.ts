import type { DispatchMode, DispatchRevision } from "../../../common/board/dispatch.js";
import { OPERATOR_TEXT_MAX } from "../../../common/board/lanes.js";
import { isJsonObject, textOrAbsent } from "../../../common/lib/json.js";
import { requireString, singleLine } from "../../../common/lib/signalText.js";
import { type PacketTarget, packetTargetOf, requestObject } from "../packets/packetRequest.js";

/** The operation's name, with which refusals begin. */
export const DISPATCH = "dispatchPacketToAgent";

/** A dispatch as requested. Members of type `unknown` are validated where they are used. */
export interface AskedDispatch extends PacketTarget {
  /** The agent's name as shown to the operator. */
  agent: string;
  agentId: string | undefined;
  mode: DispatchMode;
  /** Empty when the note was only white space. */
  note: string | undefined;
  /** Word for word, with line breaks. */
  messages: readonly string[];
  attached: string | undefined;
  wordsAt: string | undefined;
  standingDecisions: ReadonlyMap<string, unknown> | undefined;
  expectedHash: unknown;
  sandboxRepoPath: unknown;
  workFolder: unknown;
  wendrelBundle: unknown;
  continuityCanon: unknown;
  revision: unknown;
}

export function askedDispatch(input: unknown): AskedDispatch {
  const request = requestObject(DISPATCH, input);
  const target = packetTargetOf(request);
  const agent = singleLine(requireString(request.agent, "agent"));
  const mode = request.mode ?? "execute";
  if (!isDispatchMode(mode)) throw new Error(`${DISPATCH}: unsupported mode ${mode}`);
  return {
    ...target,
    agent,
    agentId: typeof request.agentId === "string" ? request.agentId : undefined,
    mode,
    note: typeof request.note === "string" ? singleLine(request.note) : undefined,
    messages: askedMessages(request.messages),
    attached: textOrAbsent(request.attached),
    wordsAt: textOrAbsent(request.wordsAt),
    standingDecisions: isJsonObject(request.standingDecisions)
      ? new Map(Object.entries(request.standingDecisions))
      : undefined,
    expectedHash: request.expectedHash,
    sandboxRepoPath: request.sandboxRepoPath ?? undefined,
    workFolder: request.workFolder,
    wendrelBundle: request.wendrelBundle,
    continuityCanon: request.continuityCanon,
    revision: request.revision ?? undefined,
  };
}

/** Invalid ones are refused and not left out, because they are the agent's instructions. */
function askedMessages(messages: unknown): string[] {
  const texts = Array.isArray(messages) ? messages.filter((text) => typeof text === "string") : [];
  if (texts.length !== (Array.isArray(messages) ? messages.length : 0)) {
    throw new Error(`${DISPATCH}: messages must be texts`);
  }
  return texts;
}

function isDispatchMode(mode: unknown): mode is DispatchMode {
  return mode === "execute" || mode === "review" || mode === "continue";
}

/**
 * The request for changes. An invalid one is refused and not left out, because it is the agent's
 * instruction.
 */
export function askedRevision(revision: unknown): DispatchRevision | undefined {
  if (revision === undefined) return undefined;
  const { reason, requestedAt } = isJsonObject(revision) ? revision : {};
  const words = typeof reason === "string" ? reason.trim().slice(0, OPERATOR_TEXT_MAX) : "";
  const at = typeof requestedAt === "string" ? singleLine(requestedAt) : "";
  if (words === "" || at === "") {
    throw new Error(
      `${DISPATCH}: revision requires a non-empty reason and requestedAt — a revision dispatch without its change request would misrepresent the round.`,
    );
  }
  return { reason: words, requestedAt: at };
}
