/**
 * Reads from a task's packet what it requires and what it rules out: the items of its acceptance
 * and scope lists.
 */

import { type CreateTaskRequest, LIST_MARK_RE } from "../../../common/board/packet/newTask.js";
import { taskAsGiven } from "../../board/taskObjective.js";
import { stripDontDoPrefix } from "./dontDo.js";

const HEADING_RE = /^ {0,3}(?:#{1,6}\s+(?=\S)(.*)|\*\*([^*]+)\*\*)/;
const SECTION_RE = /acceptance|scope/i;

/** Lines from the template for new packets. Nobody wrote them for this task. */
const PACKET_TEMPLATE_LINES: ReadonlySet<string> = new Set([
  "define the work clearly before execution",
  "attach evidence links before review",
  "work is complete and evidence is linked",
  "reviewer can reproduce the result from this packet",
]);

export function extractPacketDecisions(packetText: string): string[] {
  return listedItems(packetText).map(({ text }) => text);
}

/** The same lists, for a new packet about the same work. */
export function termsOfPacket(
  packetText: string,
): Required<Pick<CreateTaskRequest, "acceptance" | "dontDo">> {
  const dontDo: string[] = [];
  const acceptance: string[] = [];
  for (const { section, text } of listedItems(taskAsGiven(packetText))) {
    const ruledOut = stripDontDoPrefix(text);
    if (ruledOut !== undefined) dontDo.push(ruledOut);
    else if (/acceptance/i.test(section)) acceptance.push(text);
  }
  return { acceptance, dontDo };
}

function listedItems(packetText: string): { section: string; text: string }[] {
  const items: { section: string; text: string }[] = [];
  let section = "";
  for (const line of packetText.split("\n")) {
    const heading = HEADING_RE.exec(line);
    if (heading) {
      section = heading[1] ?? heading[2] ?? "";
      continue;
    }
    const item = line.trim();
    const text = item.replace(LIST_MARK_RE, "").trim();
    const isWritten =
      text !== "" && !PACKET_TEMPLATE_LINES.has(text.toLowerCase().replace(/\.$/, ""));
    if (SECTION_RE.test(section) && text !== item && isWritten) items.push({ section, text });
  }
  return items;
}
