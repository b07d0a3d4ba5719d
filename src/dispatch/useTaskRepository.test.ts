/*
 * Checks which place the hooks name for a task, with the board, the projects and the settings
 * filled directly through their stores. The first test follows one task as its dispatches and the
 * asking agent change. The second one passes sources of different kinds to useProjectSource and
 * looks at which of them are replaced by a repository.
 */
import { act, renderHook, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import type { RecentDispatch } from "../../common/board/opsSnapshot.js";
import { boardClient } from "../board/useBoard.js";
import { saveDefaultRepoPath } from "../lib/workSettings.js";
import { newProjectRecord } from "../project/newProject.js";
import type { ProjectSource } from "../project/projectRecord.js";
import { projectsStore } from "../project/projectsStore.js";
import { freshOps, startBridge } from "./testing/startBridge.js";
import { useProjectSource, useTaskRepository } from "./useTaskRepository.js";

test("names the repository of the agent's copy, or for another agent the project's own one", async () => {
  vi.stubGlobal("tavrin", startBridge());
  const taskId = "TASK-1";
  // The copy's path leads to the expected result: "/old-worktrees/codex-TASK-1" belongs to the
  // repository "/old". It differs from the project's "/mine", so the two answers can't be
  // confused.
  const pin = { sandboxWorkspace: "/old-worktrees/codex-TASK-1" };
  const otherPin = { sandboxWorkspace: "/old-worktrees/gemini-TASK-1" };
  const sent = { taskId, agentId: "codex", agent: "Codex", chainPosition: 3, pin };
  const opsWith = (...sendings: object[]) =>
    freshOps({ recentDispatches: sendings as unknown as RecentDispatch[] });
  const opsSnapshot = opsWith(sent);
  boardClient.setState({ folderPath: "/b", opsSnapshot });
  const asked = { ask: "Sort", workflow: "build", taskId, boardFolderPath: "/b" } as const;
  const source = { kind: "repo", target: "/mine" } as const;
  projectsStore.setState({ byId: { 1: { ...newProjectRecord(asked, "1"), source } } });

  const { result, rerender } = renderHook((agent: string) => useTaskRepository(taskId, agent), {
    initialProps: "codex",
  });
  // The place is read through the bridge and arrives later. Until then the hook answers with the
  // project's own "/mine", so a direct expectation would fail.
  await waitFor(() => expect(result.current).toBe("/old"));
  const other = { ...sent, agentId: "gemini", agent: "Gemini", chainPosition: 4 };
  act(() => boardClient.setState({ opsSnapshot: opsWith(sent, { ...other, pin: otherPin }) }));
  // Expected without waiting: another agent's dispatch must not make the answer fall back to
  // "/mine" in between. The identity that the hook gives its read consists of board, task, agent
  // and source, none of which changed.
  expect(result.current).toBe("/old");
  rerender("claude");
  // Nothing was sent to this agent, so it has no copy and the source of the project counts.
  expect(result.current).toBe("/mine");
  vi.unstubAllGlobals();
});

test("a task is about its source or, where only a text is attached, the repository of its agents", () => {
  saveDefaultRepoPath("/shop");
  const asked = { ask: "Sort", workflow: "build", taskId: "TASK-2" } as const;
  const sourceOf = (source: ProjectSource) =>
    renderHook(() => useProjectSource({ ...newProjectRecord(asked, "1"), source })).result.current;
  // The target is a mere title here, so the source names no place and the default repository takes
  // over.
  expect(sourceOf({ kind: "docs", target: "Pasted context", context: "TypeError" })).toEqual({
    kind: "repo",
    target: "/shop",
  });
  const places: readonly ProjectSource[] = [
    { kind: "url", target: "https://shop.example" },
    { kind: "docs", target: "https://shop.example/handbook", context: "TypeError" },
    // Nothing is there, and the page says so.
    { kind: "folder", target: "~/reports" },
  ];
  // Each one comes back unchanged although a default repository is set. The handbook has a text
  // attached too, but its target is an address, so it counts as a place.
  expect(places.map(sourceOf)).toEqual(places);
});
