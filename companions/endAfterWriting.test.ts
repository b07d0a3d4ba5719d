/*
 * Starts the built programs as child processes, waits until the board's lock file shows up, ends
 * the program at that moment and then appends a record to the same board. That append is the real
 * check, because a leftover lock would block it. The watch has to be set up before the program
 * starts, or the lock could come and go unseen.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { watch } from "node:fs";
import { readFile, writeFile } from "node:fs/promises";
import { basename, dirname } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { lockPathOf } from "../main/record/appendLock.js";
import { eventChainHeadAnchorPath, eventPathOf } from "../main/record/headRecords.js";
import { appendRecord, makeBoard } from "../main/record/testing/boards.js";
import { builtProgram } from "./testing/hookCalls.js";

const rpc = (message: object) => JSON.stringify({ jsonrpc: "2.0", ...message });

const toServer = [
  {
    id: 1,
    method: "initialize",
    params: {
      protocolVersion: "2025-06-18",
      capabilities: {},
      clientInfo: { name: "a", version: "1" },
    },
  },
  { method: "notifications/initialized" },
  {
    id: 2,
    method: "tools/call",
    params: { name: "corvane_set_project_truth", arguments: { state: ["Begun"] } },
  },
].map(rpc);

/**
 * `--hard` makes this call match the rule `git.reset_hard`.
 */
const toHook = JSON.stringify({
  tool_name: "Bash",
  tool_input: { command: "git reset --hard" },
  cwd: "/",
});

test.each([
  { name: "corvane-hook.cjs", args: ["pretooluse"], input: [toHook] },
  { name: "tavrin.mcp.mjs", args: [], input: toServer },
  { name: "corvane-connect.mjs", args: [], input: [] },
])("$name ends without leaving a lock on the board", async ({ name, args, input }) => {
  for (const signal of ["SIGTERM", "SIGINT", "SIGHUP"] as const) {
    const board = await makeBoard();
    const locked = whenLocked(board);
    const program = spawn(process.execPath, [builtProgram(name), ...args, "--board", board]);
    const ended = once(program, "exit");
    program.stdin.write(input.map((line) => `${line}\n`).join(""));
    // The other programs keep an open stdin, so the end of their input can't be what ends them.
    if (name === "corvane-hook.cjs") program.stdin.end();
    await locked;
    program.kill(signal);
    await ended;
    await expect(appendRecord(board, "e-1")).resolves.toBeDefined();
  }
});

test("the tool server leaves no lock when the agent that waits for its answers is killed", async () => {
  const board = await makeBoard();
  const locked = whenLocked(board);
  const server = spawn(process.execPath, [builtProgram("tavrin.mcp.mjs"), "--board", board]);
  const ended = once(server, "exit");
  server.stdin.write(toServer.map((line) => `${line}\n`).join(""));
  await locked;
  // With the reading end gone, the answer to the ping below fails as an error on the server's
  // stdout, which calls `end(1)`. No signal is involved here.
  server.stdout.destroy();
  // It answers this at once, while it still writes to the board.
  server.stdin.end(`${rpc({ id: 3, method: "ping" })}\n`);
  await ended;
  await expect(appendRecord(board, "e-1")).resolves.toBeDefined();
});

test("a greeting leaves no lock when its session ends while it looks at the record again", async () => {
  const board = await makeBoard(1);
  const head = eventChainHeadAnchorPath(eventPathOf(board));
  const before = await readFile(head);
  await appendRecord(board, "e-2");
  const after = await readFile(head);
  // The head is now the one from before `e-2`, while the events already include `e-2`.
  await writeFile(head, before);
  const locked = whenLocked(board);
  const hook = [builtProgram("corvane-hook.cjs"), "sessionstart", "--board", board];
  const greeting = spawn(process.execPath, hook);
  const ended = once(greeting, "exit");
  greeting.stdin.end(JSON.stringify({ cwd: "/" }));
  await locked;
  greeting.kill();
  await ended;
  // Brings the head back in line with `e-2`, so that the last append depends on the lock alone.
  await writeFile(head, after);
  await expect(appendRecord(board, "e-3")).resolves.toBeDefined();
});

/**
 * Watches the folder, since the lock file needn't exist yet. The first event with its name
 * resolves the promise and later ones change nothing. It never rejects, so without a lock the test
 * runs into its timeout.
 */
function whenLocked(board: string): Promise<unknown> {
  const lock = lockPathOf(eventPathOf(board));
  return new Promise((resolve) => {
    const watcher = watch(dirname(lock), (_, name) => name === basename(lock) && resolve(name));
    onTestFinished(() => watcher.close());
  });
}
