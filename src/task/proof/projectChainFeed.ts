import { clipOneLine } from "../../lib/shortTexts.js";
import { clockTime } from "../../lib/times.js";
import type { ChatMessage, ProjectRecord } from "../../project/projectRecord.js";
import { type ChainRecordRow, linkRows, type UnlinkedRow } from "../../record/chainRecordRow.js";
import { walkRecordChain } from "../../record/recordChainWalk.js";
import { chatAgentId } from "./chatAgentId.js";
import { sampleRows } from "./sampleRows.js";

/**
 * Turns a project's conversation into a list in which each hash also covers the previous entry. The
 * page computes this from its own data; it isn't the board's record.
 */
export async function buildProjectChainFeed(project: ChainedProject): Promise<ChainRecordRow[]> {
  return await linkRows([
    ...project.chat.map((message) => chatRow(project, message)),
    ...sampleRows(project, project.chat.length),
  ]);
}

/** Everything that the list depends on. */
export type ChainedProject = Pick<ProjectRecord, "id" | "title" | "chat" | "preview">;

const ROLES: Readonly<Record<ChatMessage["role"], string>> = {
  operator: "Operator",
  corvane: "Ostrand",
  system: "System",
  crew: "Crew",
};

function chatRow({ id, title }: ChainedProject, message: ChatMessage): UnlinkedRow {
  const { role, body, label, at = "" } = message;
  const agent = chatAgentId(label);
  return {
    row: {
      id: `cr-chat-${message.id}`,
      type: role === "operator" ? "signal" : "audit",
      missionTag: title,
      time: clockTime(at),
      at,
      text: `${ROLES[role]} · ${clipOneLine(body, 60)}`,
      verified: false,
      body,
      ...(agent && { agent }),
    },
    // The hash covers this JSON text, so the order of the properties must not change.
    hashText: JSON.stringify({ type: "chat", projectId: id, msgId: message.id, role, body, label }),
  };
}

export interface ProjectChainStats {
  totalRecords: number;
  /** How many rows are linked to the one before them. */
  verifiedCount: number;
  tamperedCount: number;
  chainHead: string;
  /** The time of the oldest row with a known time. */
  oldestAt: string | undefined;
  newestAt: string | undefined;
}

export function projectChainStats(records: readonly ChainRecordRow[]): ProjectChainStats {
  const { verifiedCount, tamperedCount } = walkRecordChain(records);
  return {
    totalRecords: records.length,
    verifiedCount,
    tamperedCount,
    chainHead: records[0]?.hash ?? "—",
    oldestAt: records.findLast(({ at }) => at !== "")?.at,
    newestAt: records.find(({ at }) => at !== "")?.at,
  };
}
