import { readFile } from "node:fs/promises";
import { expect, test } from "vitest";
import type { AgentProfile } from "../../common/agents/agents.js";
import { createTaskPacket } from "../../main/board/packets/createTask.js";
import { makeBoard } from "../../main/record/testing/boards.js";
import { projectForTask } from "../dispatch/newTaskProject.js";
import { freshOps } from "../dispatch/testing/startBridge.js";
import { parsePacket } from "./packetParser.js";
import { taskProposer } from "./taskOwner.js";

const agents = [
  { id: "ana", name: "Ana", kind: "human" },
  { id: "claude", name: "Claude Code", kind: "claude" },
  { id: "codex", name: "Codex", kind: "codex" },
] as AgentProfile[];

test.each([
  ["codex", "operator", { worker: "codex", proposer: "codex" }],
  ["codex", "Claude Code", { worker: "claude", proposer: "codex" }],
  [undefined, "operator", { worker: "operator" }],
  ["ana", "operator", { worker: "operator" }],
  ["removed", "operator", { worker: "operator" }],
])("a task created by %s, with the owner %s, is for %j", async (author, owner, expected) => {
  const people = { owner, reviewer: "operator", governor: "operator" };
  const asked = { title: "Sort", objective: "Sort it.", ...people, ...(author && { author }) };
  const { filePath } = await createTaskPacket({ folderPath: await makeBoard(), ...asked });
  const packet = parsePacket(await readFile(filePath, "utf8"), "TASK-0001-sort.md", filePath);
  if (!packet) throw new Error("The packet wasn't read.");
  const board = { folderPath: null, opsSnapshot: freshOps({ agents }) };
  const [worker] = projectForTask(packet, board).agents ?? [];
  expect({ worker, proposer: taskProposer(packet, agents) }).toEqual(expected);
});
