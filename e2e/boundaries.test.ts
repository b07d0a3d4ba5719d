/*
 * Checks that a stored boundary rule stops a dispatch in the main process, also after a restart,
 * until it is removed. The rules reach that process through the page, so every change is stored
 * and followed by a reload.
 */
import { beforeEach, expect, test } from "vitest";
import { type Machine, type RunningApp, sharedMachine } from "./machine.js";
import { createTask, openWorkshop } from "./workshop.js";

let machine: Machine;
let board: string;

beforeEach(async () => {
  machine = await sharedMachine();
  ({ board } = await openWorkshop(["true"], {}, machine));
});

/**
 * The stars make the rule cover any agent and project.
 */
const NEVER = JSON.stringify({
  version: 1,
  rules: [
    {
      agent: "*",
      kind: "local-dispatch",
      projectId: "*",
      verb: "never",
      id: "abr-1",
      createdAt: "2026-03-02T09:00:00.000Z",
    },
  ],
});

/** Replaces the stored rules. After reloading, the page sends them to the main process. */
async function store(app: RunningApp, text: string | null): Promise<void> {
  await app.ask("savePageValue", { key: "corvane.autonomyBoundaries.v1", text });
  await app.page.reload();
  await app.page.waitForFunction(() => document.getElementById("root")?.hasChildNodes());
}

test("applies a rule in the main process until the operator removes it", async () => {
  let app = await machine.running();
  const target = await createTask(app, board, "claude");
  // Turns both outcomes into a value to compare. An error without the expected wording gives
  // undefined and so fails the test.
  const dispatch = () =>
    app.ask("dispatchPacket", { ...target, agent: "claude" }).then(
      () => "dispatched",
      (error: Error) => /Held by your boundary \(main process\)/.exec(error.message)?.[0],
    );
  await store(app, NEVER);
  expect(await dispatch()).toBe("Held by your boundary (main process)");
  await app.quit();

  app = await machine.running();
  expect(await dispatch()).toBe("Held by your boundary (main process)");
  // A value that can't be used as rules must not lift the rule in force. Only null, meaning no
  // stored value, does that.
  await store(app, '{"version":2}');
  expect(await dispatch()).toBe("Held by your boundary (main process)");
  await store(app, null);
  expect(await dispatch()).toBe("dispatched");
});
