/**
 * Reads from a task's packet what it requires and what it rules out: the items of its acceptance
 * and scope lists.
 */

import { LIST_MARK_RE } from "../../../common/board/packet/newTask.js";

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
  const decisions: string[] = [];
  let inSection = false;
  for (const line of packetText.split("\n")) {
    const heading = HEADING_RE.exec(line);
    if (heading) {
      inSection = SECTION_RE.test(heading[1] ?? heading[2] ?? "");
      continue;
    }
    const item = line.trim();
    const text = item.replace(LIST_MARK_RE, "").trim();
    const isWritten =
      text !== "" && !PACKET_TEMPLATE_LINES.has(text.toLowerCase().replace(/\.$/, ""));
    if (inSection && text !== item && isWritten) decisions.push(text);
  }
  return decisions;
}
