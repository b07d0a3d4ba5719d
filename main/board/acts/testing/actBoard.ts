/*
 * Sets up a board folder on disk with one packet in its `queue`, so that tests can run acts
 * against actual files. Records and dispatches are appended to the board's event log, and acts go
 * through `appendPacketEvent`. The reading functions go back to the files on each call, so they
 * show what the last act left behind.
 */
import { readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import type { PacketEventRequest } from "../../../../common/board/packetEvents.js";
import { appendBoardEventLine, type NewBoardEvent } from "../../../record/appendEvent.js";
import type { BoardEffects } from "../../../record/effects.js";
import { eventPathOf, walkAnchoredEventChain } from "../../../record/headRecords.js";
import { makeBoard } from "../../../record/testing/boards.js";
import type { DispatchRecord } from "../../lanes/dispatchRecord.js";
import { heldLanesFromEventPath } from "../../lanes/laneProjection.js";
import { dispatchOf } from "../../lanes/testing/chain.js";
import { appendPacketEvent } from "../packetEvents.js";

export const TASK = "TASK-0042";

/** A board with one packet, and functions for actions on it. */
export async function makeActBoard(state = "RETURNED", header = "") {
  const boardFolderPath = await makeBoard();
  const filePath = path.join(boardFolderPath, "queue", `${TASK}-mend.md`);
  // `header` fills the line after the state and may hold several lines itself. By default that
  // line is empty, between "State: RETURNED" and the link to the report.
  await writeFile(filePath, `# ${TASK} - Mend\nState: ${state}\n${header}\nSee docs/report.md\n`);
  const eventPath = eventPathOf(boardFolderPath);
  const record = <Event extends NewBoardEvent>(event: Event) =>
    appendBoardEventLine(boardFolderPath, event);
  return {
    boardFolderPath,
    filePath,
    eventPath,
    record,
    // `changes` is spread last, so a test can point the dispatch at another packet.
    dispatch: (agent: string, changes: Partial<DispatchRecord> = {}) =>
      record(dispatchOf(TASK, agent, { packetPath: filePath, ...changes })),
    // Here too the changes win over the defaults: `{ agentId: "other" }` acts for another agent
    // than codex, and even `taskId` can be replaced.
    act: (action: string, changes: Partial<PacketEventRequest> = {}, effects?: BoardEffects) =>
      appendPacketEvent(
        {
          boardFolderPath,
          filePath,
          taskId: TASK,
          verdict: "As agreed.",
          action,
          agentId: "codex",
          ...changes,
        },
        effects,
      ),
    packet: () => readFile(filePath, "utf8"),
    records: async () => (await walkAnchoredEventChain(eventPath)).chained,
    lanes: () => heldLanesFromEventPath(eventPath),
  };
}
