/*
 * Creates a packet on a fresh board for each pair of author and owner, parses it and turns it into
 * a project. The project's first agent, the proposer and the name that opens the first chat label
 * must then agree.
 */
import { readFile } from "node:fs/promises";
import { expect, test } from "vitest";
import type { AgentProfile } from "../../common/agents/agents.js";
import { createTaskPacket } from "../../main/board/packets/createTask.js";
import { makeBoard } from "../../main/record/testing/boards.js";
import { projectForTask } from "../dispatch/newTaskProject.js";
import { freshOps } from "../dispatch/testing/startBridge.js";
import { newProjectRecord } from "../project/newProject.js";
import { parsePacket } from "./packetParser.js";
import { taskProposer } from "./taskOwner.js";

/**
 * Only a listed agent that isn't human can be a proposer. "ana" is human and "removed" isn't
 * listed, so their tasks stay with the operator.
 */
const agents = [
  { id: "ana", name: "Ana", kind: "human" },
  { id: "claude", name: "Claude Code", kind: "claude" },
  { id: "codex", name: "Codex", kind: "codex" },
] as AgentProfile[];

test.each([
  ["codex", "operator", { worker: "codex", proposer: "codex", speaker: "Codex proposed" }],
  ["codex", "Claude Code", { worker: "claude", proposer: "codex", speaker: "Codex proposed" }],
  [undefined, "operator", { worker: "operator", speaker: "You" }],
  ["ana", "operator", { worker: "operator", speaker: "You" }],
  ["removed", "operator", { worker: "operator", speaker: "You" }],
])("a task created by %s, with the owner %s, is for %j", async (author, owner, expected) => {
  const people = { owner, reviewer: "operator", governor: "operator" };
  // Without an author, the key is left out altogether.
  const asked = { title: "Sort", objective: "Sort it.", ...people, ...(author && { author }) };
  const { filePath } = await createTaskPacket({ folderPath: await makeBoard(), ...asked });
  const packet = parsePacket(await readFile(filePath, "utf8"), "TASK-0001-sort.md", filePath);
  if (!packet) throw new Error("The packet wasn't read.");
  const board = { folderPath: null, opsSnapshot: freshOps({ agents }) };
  const project = newProjectRecord(projectForTask(packet, board), "1");
  const [worker] = project.agents ?? [];
  const speaker = project.chat[0]?.label.split(" · ")[0];
  // `toEqual` treats an undefined property like a missing one, so the rows without `proposer`
  // expect that none was found.
  expect({ worker, proposer: taskProposer(packet, agents), speaker }).toEqual(expected);
});
