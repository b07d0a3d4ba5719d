import { afterEach, beforeEach, expect, test } from "vitest";
import { BOUNDARY_RULES_CHANGED_EVENT } from "../src/boundaries/boundaryStore.js";
import type { Machine, RunningApp } from "./machine.js";
import { createTask, openWorkshop } from "./workshop.js";

let machine: Machine;
let board: string;

beforeEach(async () => {
  ({ machine, board } = await openWorkshop(["true"]));
});
afterEach(() => machine.close());

const KEY = "corvane.autonomyBoundaries.v1";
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

/** Puts it in the place of the page's rules, as an edit of the operator does. */
async function store(app: RunningApp, text: string | null): Promise<void> {
  await app.page.evaluate(
    ([key, value, event]) => {
      if (value === null) localStorage.removeItem(key);
      else localStorage.setItem(key, value);
      window.dispatchEvent(new Event(event));
    },
    [KEY, text, BOUNDARY_RULES_CHANGED_EVENT] as const,
  );
}

test("a boundary binds the main process until the operator lifts it", async () => {
  let app = await machine.start();
  const target = await createTask(app, board, "claude");
  const dispatch = () =>
    app.ask("dispatchPacket", { ...target, agent: "claude" }).then(
      () => "dispatched",
      (error: Error) => /Held by your boundary \(main process\)/.exec(error.message)?.[0],
    );
  await store(app, NEVER);
  expect(await dispatch()).toBe("Held by your boundary (main process)");
  await app.quit();

  app = await machine.start();
  expect(await dispatch()).toBe("Held by your boundary (main process)");
  await store(app, '{"version":2}');
  expect(await dispatch()).toBe("Held by your boundary (main process)");
  await store(app, null);
  expect(await dispatch()).toBe("dispatched");
  await app.quit();
});
