/*
 * Checks in one pass how packets and projects merge into the list of recent tasks, with each task
 * standing for a different case of title, time or project.
 */
import { expect, test } from "vitest";
import type { PacketRecord } from "../board/packetRecord.js";
import type { ProjectRecord } from "../project/projectRecord.js";
import { recentTaskList } from "./recentTasks.js";

/**
 * Has no usable time by default, so a test must add one to date a packet.
 */
const packet = (id: string, changes: Partial<PacketRecord> = {}) =>
  ({
    id,
    title: `${id}'s title`,
    lastSignal: null,
    created: null,
    mtimeMs: 0,
    ...changes,
  }) as PacketRecord;
const project = (taskId: string, changes: Partial<ProjectRecord> = {}) =>
  ({
    id: "p-1",
    title: "A project",
    isDogfood: false,
    crewStatus: [{ id: "codex", status: "sent", taskId, lastEventAt: "2026-03-03T00:00:00Z" }],
    ...changes,
  }) as ProjectRecord;

test("lists the newest first, each with its own title", () => {
  // "no date" cannot be parsed, so TASK-0002 must fall back to its file time.
  const packets = [
    packet("TASK-0001", { created: "2026-01-01" }),
    packet("TASK-0002", { mtimeMs: Date.parse("2026-02-02"), created: "no date" }),
    packet("TASK-0003", { title: " " }),
    packet("TASK-0004"),
  ];
  // The lower-case id must still meet its packet, the dogfood project must leave TASK-0004
  // untouched, and TASK-0005 has no packet at all.
  const projects = [
    project("task-0001"),
    project("TASK-0004", { isDogfood: true }),
    project("TASK-0005", { id: "p-2" }),
  ];
  const at = "2026-03-03T00:00:00.000Z";
  // Equal times, or none, put the higher id first.
  expect(recentTaskList(packets, projects, 5)).toEqual([
    { taskId: "TASK-0005", title: "A project", projectId: "p-2", at },
    { taskId: "TASK-0001", title: "TASK-0001's title", projectId: "p-1", at },
    { taskId: "TASK-0002", title: "TASK-0002's title", at: "2026-02-02T00:00:00.000Z" },
    { taskId: "TASK-0004", title: "TASK-0004's title" },
    { taskId: "TASK-0003", title: "TASK-0003" },
  ]);
});
