import { singleLine } from "../../common/lib/signalText.js";
import { truncateWithEllipsis } from "../lib/shortTexts.js";
import type { PacketRecord, SignalRecord } from "./packetRecord.js";

const HEADING_RE = /^ {0,3}#{1,6}\s(.*)$/;
const OBJECTIVE_LABEL_RE = /^ {0,3}\*\*objective:?\*\*:?(.*)$/i;
/** Another bold label on its own line. It ends the objective. */
const LABEL_RE = /^\*\*[^*]+\*\*:?$/;

/** Like `taskObjective`, on one line of at most `limit` characters. */
export function taskObjectiveLine(text: string, limit: number): string | null {
  return truncateWithEllipsis(singleLine(taskObjective(text) ?? ""), limit) || null;
}

/**
 * The task as it was given, without what was added to its packet later. Only packets from Ostrand's
 * own form and tools say where that begins.
 */
export function taskAsGiven(text: string): string {
  const created = text.indexOf("\naction=create_packet\n");
  return created === -1 ? text : text.slice(0, text.lastIndexOf("\n## ", created) + 1);
}

/** What Ostrand noted when it created the packet. Undefined for one that was written by hand. */
export function taskCreation({ signals }: Pick<PacketRecord, "signals">): SignalRecord | undefined {
  return signals.find(({ action }) => action === "create_packet");
}

/** Null if the packet doesn't say it. */
export function taskCreatedAt(packet: Pick<PacketRecord, "signals">): string | null {
  const at = taskCreation(packet)?.at ?? "";
  return Number.isNaN(Date.parse(at)) ? null : at;
}

/** The text under "Objective" in a task's packet. Null if there is none. */
export function taskObjective(text: string): string | null {
  return objectiveAsTyped(text) ?? objectiveUntilHeading(text);
}

/**
 * The operator's text can have headings of its own, or code whose comments look like some. It ends
 * where the packet's next section begins.
 */
function objectiveAsTyped(text: string): string | undefined {
  const lines = text.replaceAll("\r\n", "\n");
  const given = taskAsGiven(lines);
  const [, typed] = /^## Objective\n(.*)^## Acceptance Criteria\n/ms.exec(given) ?? [];
  if (given === lines || typed === undefined) return undefined;
  return typed.replace(/^## Scope\n\n(?:- Don't do: .*\n)+\n$/m, "").trim() || undefined;
}

function objectiveUntilHeading(text: string): string | null {
  const kept: string[] = [];
  let isInside = false;
  for (const line of text.split(/\r?\n/)) {
    const heading = HEADING_RE.exec(line);
    const labelled = OBJECTIVE_LABEL_RE.exec(line);
    if (heading) {
      if (isInside) break;
      isInside = /objective/i.test(heading[1] ?? "");
    } else if (labelled) {
      isInside = true;
      kept.push(labelled[1] ?? "");
    } else if (isInside) {
      if (LABEL_RE.test(line.trim())) break;
      kept.push(line);
    }
  }
  return kept.join("\n").trim() || null;
}
