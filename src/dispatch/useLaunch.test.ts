/*
 * Takes useLaunch through both of its steps and lets the form disappear while the second one is
 * still waiting for its answer. The bridge is fake and its start stays open until the test
 * answers, which makes the moment between request and result observable. The spy on notify.info
 * tells whether a result went to a toast or stayed in the note.
 */
import { act, cleanup, renderHook } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import type { AgentProfile } from "../../common/agents/agents.js";
import type { TavrinBridge } from "../../common/bridge.js";
import type { RunRecord } from "../../common/runs/runs.js";
import { createEvidenceKeeper } from "../board/evidenceLinks.js";
import { testPacket } from "../board/testing/packets.js";
import { boardClient } from "../board/useBoard.js";
import { notify } from "../lib/notify.js";
import { saveDefaultRepoPath } from "../lib/workSettings.js";
import { runRecord } from "../runs/testing/runRecord.js";
import { startBridge } from "./testing/startBridge.js";
import { useLaunch } from "./useLaunch.js";

const codex = { id: "codex", kind: "codex" } as AgentProfile;
const packet = testPacket("TASK-0042", "READY");

afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
});

test("reports the result of a start even if its form has been closed", async () => {
  const info = vi.spyOn(notify, "info").mockReturnValue();
  // Replaced once the hook calls startAgentRun. Until then, calling it does nothing.
  let answer: (run: RunRecord) => void = () => {};
  const startAgentRun = () =>
    new Promise<RunRecord>((resolve) => {
      answer = resolve;
    });
  const bridge = { ...startBridge(), startAgentRun } as unknown as TavrinBridge;
  const board = { folderPath: "/board" };
  // Runs the given send at once with the fake bridge, so no opened board is needed.
  vi.spyOn(boardClient, "write").mockImplementation((send) =>
    send(
      bridge,
      "/board",
      createEvidenceKeeper(bridge, "/board", () => {}),
    ),
  );
  saveDefaultRepoPath("/shop");
  const { result, unmount } = renderHook(() => useLaunch({ bridge, board, onRefresh: () => {} }));
  // No component is rendered, so the test attaches the note's element itself. With it in place and
  // not hidden, the result of prepare causes no toast.
  result.current.noteRef.current = document.createElement("div");

  await act(() => result.current.prepare(packet, codex));
  expect(result.current.phase.kind).toBe("prepared");
  expect(info).not.toHaveBeenCalled();

  let started: Promise<void> | undefined;
  await act(async () => {
    // The promise is kept and not returned. Otherwise act would wait for a run that is answered
    // only further down.
    started = result.current.run(codex);
  });
  expect(result.current.phase.kind).toBe("requesting");
  // Stands for the closed form. Unmounting wouldn't clear this ref, since React didn't set it.
  result.current.noteRef.current = null;
  unmount();
  answer(runRecord("r-1", { status: "running" }));
  await started;
  expect(info).toHaveBeenCalledWith(
    "TASK-0042: Supervisor recorded r-1. Watch its status and output below.",
  );
});
