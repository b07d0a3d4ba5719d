// @vitest-environment jsdom
import { createElement } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { MemoryRouter } from "react-router";
import { vi } from "vitest";
import type { RunRecord } from "../../common/runs/runs.js";
import { benchLimit, medianMs } from "../../tools/benchLimits.js";
import { testPacket } from "../board/testing/packets.js";
import { runRecord } from "../runs/testing/runRecord.js";
import { showRuns, stubRuns } from "../runs/testing/stubRuns.js";
import { runStore, useRuns } from "../runs/useRuns.js";
import { AgentWorkspace } from "./AgentWorkspace.js";

const packets = Array.from({ length: 2000 }, (_, index) => testPacket(`TASK-${index}`, "READY"));
const packetsById = new Map(packets.map((packet) => [packet.id, packet]));
const noTasks = new Set<string>();

function Page() {
  const { records, observed, lastSnapshotAt, error } = useRuns((runs) => runs);
  return createElement(AgentWorkspace, {
    folderPath: "/board",
    packets,
    packetsById,
    runs: records,
    observed,
    lastSnapshotAt,
    error,
    available: true,
    boardError: null,
    boardErrorSource: "tasks",
    onRefresh: runStore.refresh,
    overrideAcceptedTaskIds: noTasks,
  });
}

const root = createRoot(document.createElement("div"));

/**
 * Opens the page with this many runs. The returned function sends events about one of them and
 * waits for the page to render.
 */
async function openPage(runCount: number): Promise<(pushCount: number) => Promise<void>> {
  const runs = Array.from({ length: runCount }, (_, index) =>
    runRecord(`r-${index}`, {
      taskId: `TASK-${index}`,
      boardFolderPath: "/board",
      status: "running",
      exitCode: null,
    }),
  );
  showRuns(runs);
  flushSync(() => root.render(null));
  flushSync(() => root.render(createElement(MemoryRouter, null, createElement(Page))));
  await new Promise(setImmediate);
  let count = 0;
  return async (pushCount) => {
    flushSync(() => {
      for (let sent = 0; sent < pushCount; sent += 1) {
        count += 1;
        push({ ...runs[0], tail: `line ${count}\n`, observedAtMs: 6000 + count } as RunRecord);
      }
      vi.advanceTimersByTime(200);
    });
  };
}

vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval"] });

const push = stubRuns({
  boardLockDiagnosis: async () => null,
  boardCrashDiagnosis: async () => null,
});

// Most of this is the one drawing. Drawing for each push would take a hundred times as long.
benchLimit("3,500 pushes of one run on the runs page against 35", 4, async () => {
  const pushMany = await openPage(5);
  const [manyMs = 0, fewMs = 0] = await medianMs(
    () => pushMany(3500),
    () => pushMany(35),
  );
  return manyMs / fewMs;
});

benchLimit("one push on the runs page with 70 runs against 5", 3, async () => {
  const pushToFew = await openPage(5);
  const [fewMs = 0] = await medianMs(() => pushToFew(1));
  const pushToMany = await openPage(70);
  const [manyMs = 0] = await medianMs(() => pushToMany(1));
  return manyMs / fewMs;
});
