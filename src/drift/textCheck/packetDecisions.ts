/**
 * Reads from a task's packet what it requires and what it rules out: the items of its acceptance
 * and scope lists.
 */

import {
  ACCEPTANCE_LINE_MAX,
  ACCEPTANCE_MAX_LINES,
  type CreateTaskRequest,
  DONT_DO_LINE_MAX,
  DONT_DO_MAX_LINES,
  LIST_MARK_RE,
} from "../../../common/board/packet/newTask.js";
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

/** What a packet asks for, as far as a new packet has lists for it. */
export interface PacketTerms extends Required<Pick<CreateTaskRequest, "acceptance" | "dontDo">> {
  /** The rest: the scope, and what exceeds the limits of these lists in a hand-written packet. */
  others: string[];
}

/** The same lists, for a new packet about the same work. */
export function termsOfPacket(packetText: string): PacketTerms {
  const terms: PacketTerms = { acceptance: [], dontDo: [], others: [] };
  const { acceptance, dontDo, others } = terms;
  for (const { section, text } of listedItems(taskAsGiven(packetText))) {
    const ruledOut = stripDontDoPrefix(text);
    if (ruledOut !== undefined) {
      const fits = dontDo.length < DONT_DO_MAX_LINES && ruledOut.length <= DONT_DO_LINE_MAX;
      if (fits) dontDo.push(ruledOut);
      else others.push(text);
    } else {
      const fits = acceptance.length < ACCEPTANCE_MAX_LINES && text.length <= ACCEPTANCE_LINE_MAX;
      if (fits && /acceptance/i.test(section)) acceptance.push(text);
      else others.push(text);
    }
  }
  return terms;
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
