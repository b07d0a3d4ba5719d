/*
 * Plays an update through to the installer while an agent is still running, first refusing and
 * then agreeing to end that run. A local feed stands in for the release server, and the app learns
 * of it through environment variables, which must be set before it starts. The machine belongs to
 * this test alone and is closed afterwards.
 */
import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test } from "vitest";
import { type ReleaseFeed, startReleaseFeed } from "../main/platform/testing/releaseFeed.js";
import type { TestRepository } from "../main/repository/testing/testRepository.js";
import { clickToClose, type Machine, prepareRuns, waitFor } from "./machine.js";
import { dispatchToCodex, openWorkshop } from "./workshop.js";

let machine: Machine;
let board: string;
let repository: TestRepository;
let feed: ReleaseFeed;

beforeEach(async () => {
  ({ machine, board, repository } = await openWorkshop(["true"]));
  prepareRuns(machine);
  feed = await startReleaseFeed();
  onTestFinished(feed.close);
  Object.assign(machine.environment, {
    CORVANE_ALLOW_DEV_UPDATE_CHECK: "true",
    CORVANE_UPDATE_FEED_URL: feed.url,
    CORVANE_UPDATE_KEY: feed.key,
  });
});
afterEach(() => machine.close());

test("installs an update only if the operator agrees to end live runs", async () => {
  const trace = join(machine.home, "installed");
  // The installer waits until the app has closed, as it should.
  feed.publish(
    ["99.0.0"],
    `#!/bin/sh
pid=\${2#--wait-for=}
while kill -0 "$pid"; do sleep 0.1; done
echo "$1 $3" > '${trace}'
`,
  );
  machine.environment.CORVANE_DEV_JWT = "developers-token";
  // Printing the environment puts it into the run's log, where it is examined below. The long
  // sleep keeps the run alive for both attempts.
  await machine.installProgram("codex", "env; exec sleep 600");
  const app = await machine.start();
  expect(await app.ask("operatorDescribeJwt")).toMatchObject({ source: "env_var" });
  const { runId } = await app.ask("startAgentRun", await dispatchToCodex(app, board, repository));
  expect(await app.ask("checkForUpdates")).toMatchObject({
    message: "Version 99.0.0 is available.",
  });
  expect(await app.ask("downloadUpdate")).toMatchObject({ phase: "ready" });

  // Not awaited here, because the call is answered only after the dialog has been.
  const install = app.ask("installUpdate");
  await clickToClose(await app.otherPage("Agent runs still running"), "Cancel");
  expect(await install).toBe(false);
  expect(await app.ask("getUpdateState")).toMatchObject({ phase: "ready" });
  const [run] = await app.ask("listAgentRuns", board);
  expect(run).toMatchObject({ runId, status: "running" });
  const log = await readFile(run?.logPath ?? "", "utf8");
  expect(log).toContain(`HOME=${machine.home}`);
  // The app itself received this token through its environment, but must not pass it on to an
  // agent.
  expect(log).not.toContain("developers-token");
  expect(existsSync(trace)).toBe(false);

  // The app may quit before it can answer, so a broken connection counts as agreement here.
  const again = app.ask("installUpdate").catch(() => true);
  await clickToClose(await app.otherPage("Agent runs still running"), "Stop and quit");
  expect(await again).toBe(true);
  await app.exited;
  await waitFor("the installer", () => existsSync(trace) || undefined);
  expect(await readFile(trace, "utf8")).toBe("--silent --start-after\n");
});
