import type { BoardEventRecord } from "../../common/board/boardRecord.js";
import { PRODUCT_NAME } from "../../common/product.js";
import { agentRegistryPathOf, readAgentRegistryFile } from "../../main/agents/agentRegistry.js";
import {
  evaluateLaneCommands,
  type LaneCommandEvaluation,
} from "../../main/board/lanes/laneAuthority.js";
import { walkWithSecondLook } from "../../main/board/lanes/secondLook.js";
import { userFolder } from "../../main/platform/userFolders.js";
import { assertBoardPathSafe, requireStartedBoard } from "../../main/record/boardPathSafety.js";
import { eventPathOf } from "../../main/record/headRecords.js";
import { followOwnOrders } from "../../main/record/ownOrders.js";

/** The board to which these tools are connected, and the coding tool that calls them. */
export interface Connection {
  board: string;
  /** The id of the coding tool, for example `claude`. */
  agent: string;
}

/** The current state of the board's record. */
export interface BoardNow {
  records: readonly BoardEventRecord[];
  lanes: LaneCommandEvaluation;
}

/**
 * Throws when the board can't be read or trusted. Its drive may be disconnected and come back
 * later.
 */
export async function readBoard({ board }: Connection): Promise<BoardNow> {
  assertBoardPathSafe(board);
  await requireStartedBoard(board);
  await followOwnOrders(userFolder("data", PRODUCT_NAME));
  const { anchorValid, chained } = await walkWithSecondLook(eventPathOf(board));
  const lanes = evaluateLaneCommands(chained);
  if (!anchorValid || !lanes.valid) {
    throw new Error(
      `The record of the board ${board} doesn't verify, so nothing can be read from it or written to it. Tell the operator.`,
    );
  }
  return { records: chained, lanes };
}

/** Whether the agent uses the coding tool that makes this call. */
export async function isCaller({ board, agent }: Connection, agentId: string): Promise<boolean> {
  if (agentId === agent) return true;
  const agents = await readAgentRegistryFile(agentRegistryPathOf(board), board);
  return agents.some(({ id, kind }) => id === agentId && kind === agent);
}

const ANSWER_MAX_LENGTH = 60_000;

/**
 * Limits a tool's answer, so that it doesn't fill the agent's context. `file` contains the rest.
 */
export function shortened(text: string, file: string, maxLength = ANSWER_MAX_LENGTH): string {
  if (text.length <= maxLength) return text;
  return `${text.slice(0, maxLength)}\n\n(Shortened here. The whole text is in ${file}.)`;
}
