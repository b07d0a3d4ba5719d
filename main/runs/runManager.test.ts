/*
 * Drives startRun end to end with small shell scripts as the agent programs, and checks the run
 * records, logs, packets and temporary folders that result. The usual path is that makeRunBoard
 * makes a board, agent puts a script in place under a program's name, dispatch gives the start
 * input, startRun launches it and ended waits for the final record. Slots, the queue and the brake
 * reservations outlive a single start, so many tests close with nothingHeld to show that
 * everything taken was given back. Where timing matters, the scripts and the test meet through
 * files, a named pipe or short sleeps.
 */
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { appendFile, mkdir, rm, symlink, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test, vi } from "vitest";
import { closingSignal } from "../../common/board/packet/signalPayloads.js";
import type { RunEventPayload } from "../../common/runs/runs.js";
import { setRunConsentStorePath } from "../agents/launchConsent.js";
import { laneTarget } from "../board/lanes/fields.js";
import { holdRecord } from "../board/lanes/holdRecords.js";
import { startProgram } from "../platform/processes.js";
import { appendBoardEventLine } from "../record/appendEvent.js";
import { brakeReservationCounts } from "./budget/brakeReservations.js";
import { activeSlotCount, queuedCount } from "./budget/resourceGovernor.js";
import { approveRunCommand, describeRunCommand } from "./command/runCommandConsent.js";
import { tempRoot } from "./leftovers/runTempLifecycle.js";
import { listRuns, retryRun, stopRun } from "./runControls.js";
import { startRun } from "./runManager.js";
import { activeRuns, flushRunHistory, setRunEventSink } from "./runRecords.js";
import { fillSlots, makeRunBoard, printReturn } from "./testing/runBoard.js";

/** Waits until the run has ended and everything is saved. */
async function ended({ runId }: { runId: string }): Promise<RunEventPayload> {
  // startRun answers while the process is still running, so the end has to be polled for. A run
  // that was never active passes at once.
  await vi.waitUntil(() => !activeRuns.has(runId), { interval: 10 });
  await flushRunHistory();
  // The record is looked up again because startRun returned a snapshot from the time of the
  // launch, which doesn't change with the run.
  const run = listRuns().find((listed) => listed.runId === runId);
  if (!run) throw new Error(`${runId} isn't listed.`);
  return run;
}

/**
 * Slots and the queue are counted for the whole process, reservations for one board. A start that
 * fails on some path without releasing its share shows up here as a number above zero.
 */
const nothingHeld = (board: string) =>
  expect([activeSlotCount(), queuedCount(), brakeReservationCounts(board)]).toEqual([
    0,
    0,
    { pending: 0, running: 0, unreported: 0 },
  ]);

test("a run prints into its log, returns into its packet and leaves nothing behind", async () => {
  const { board, agent, dispatch } = await makeRunBoard();
  // The script prints its working directory first, so that the log can prove where it ran. The
  // return goes to standard output and not into a file.
  await agent("codex", `echo "in $PWD"; ${printReturn()}`);
  const input = await dispatch();
  // A set drops repeats and keeps the order of first insertion. Repeated events with the same
  // status therefore collapse, and the comparison below still checks the order of the states.
  const seen = new Set<string>();
  const unread = new Set<string>();
  setRunEventSink((run) => {
    seen.add(`${run.status} ${run.waitMessage}`);
    // The exited status is announced more than once: first while the return is still awaited and
    // no lane is known, then again with the lane that was found.
    if (run.status === "exited") unread.add(`${run.awaitsReturn} ${run.returnLane}`);
  });

  const run = await startRun(input);
  expect(run).toMatchObject({ status: "running", agent: "codex", pid: expect.any(Number) });
  expect(await ended(run)).toMatchObject({
    status: "exited",
    exitCode: 0,
    returnLane: "log-fallback",
    tempDir: null,
  });
  // With a free slot there is no waiting message. The first event comes after the slot was
  // acquired, and launchRun clears the message when it sets the status to running.
  expect([...seen]).toEqual(["queued Preparing agent process", "running null", "exited null"]);
  expect([...unread]).toEqual(["true null", "undefined log-fallback"]);

  const log = readFileSync(run.logPath, "utf8").split("\n");
  expect(log.slice(0, 2)).toEqual([
    `# Ostrand run ${run.runId}`,
    `# agent=codex task=TASK-0007 cwd=${input.workspace}`,
  ]);
  expect(log[2]).toMatch(/^# exec=codex exec .* --cd .* Read the Ostrand handoff at /);
  // The header takes the first three lines, an empty line follows, and the agent's own output
  // begins at index 4.
  expect(log.slice(3, 5)).toEqual(["", `in ${input.workspace}`]);
  // The last empty string is what split leaves after the final line break, so the file ends with
  // the exit line.
  expect(log.slice(-3)).toEqual(["", "[exit 0]", ""]);
  const packet = readFileSync(input.packetPath, "utf8");
  expect(packet).toContain("State: RETURNED\n");
  expect(packet).toContain("agent=codex\nstate=RETURNED\nverdict=Done\n");
  expect(readdirSync(tempRoot())).toEqual([]);
  nothingHeld(board);
});

test("an agent that may edit works on copies, and its return there counts", async () => {
  const { agent, dispatch } = await makeRunBoard();
  // The second argument is the folder with the agent's copies. The script appends its return to
  // the copy of the packet and prints nothing, so the verdict can reach the board's packet only if
  // the copy is read after the run.
  await agent("claude", `${printReturn("Edited")} >> "$2"/TASK-0007-sort-the-list.md`);
  const input = await dispatch("claude");
  const run = await ended(await startRun(input));
  expect(run).toMatchObject({ status: "exited", returnLane: "log-fallback" });
  expect(readFileSync(input.packetPath, "utf8")).toContain("verdict=Edited");
});

test("a return that can't be read is shown with the output, also from the agent's copy", async () => {
  const { agent, dispatch } = await makeRunBoard();
  // The escaped break becomes a real one when the shell prints it, so the verdict runs over two
  // lines and the block isn't accepted as a return.
  const twoLines = printReturn("Sorted\\nthe list");
  await agent("claude", `echo Done.; ${twoLines} >> "$2"/TASK-0007-sort-the-list.md`);
  const run = await ended(await startRun(await dispatch("claude")));
  expect(run).toMatchObject({ status: "exited", returnLane: null, tempDir: null });
  // The s flag lets the dot match line breaks. The tail has the printed "Done." first and then the
  // text that the agent wrote into its copy.
  expect(run.tail).toMatch(/^Done\.\n.*\nverdict=Sorted\nthe list\n```\n$/s);
  expect(closingSignal(run.words ?? "")).toContain("verdict=Sorted\nthe list");
  // The counterpart: this agent leaves its copy alone, so nothing is added to its output.
  await agent("claude", "echo Done.");
  expect((await ended(await startRun(await dispatch("claude", "TASK-0008")))).tail).toBe("Done.\n");
});

test("an agent that gets no copies is run, and its log says why it can't edit", async () => {
  const { agent, dispatch } = await makeRunBoard();
  await agent("claude", "echo done");
  await mkdir(path.dirname(tempRoot()), { recursive: true });
  // The temporary root becomes a link to its own parent, so creating the run's folder is refused.
  // stageCommand catches that, keeps the command without copies and attaches a note, with which
  // launchRun begins the tail.
  await symlink(path.dirname(tempRoot()), tempRoot());
  const run = await ended(await startRun(await dispatch("claude")));
  const reason = `Another account can write to ${tempRoot()}. Delete it, and Ostrand makes a new one.`;
  expect(run).toMatchObject({ status: "exited", tail: expect.stringContaining(reason) });
});

test("two agents return to one packet in the same moment, and a foreign note stays too", async () => {
  const { agent, dispatch, machine } = await makeRunBoard();
  // Both agents and the note writer loop until this file exists. Creating it releases all three at
  // once, after both runs are known to have started.
  const go = path.join(machine, "go");
  const runs: Promise<RunEventPayload>[] = [];
  for (const name of ["codex", "kimi"]) {
    const wait = `while [ ! -e "${go}" ]; do sleep 0.01; done`;
    await agent(name, `${wait}; ${printReturn(`From ${name}`)}`);
    runs.push(startRun(await dispatch(name)));
  }
  const [first, second] = await Promise.all(runs);
  if (!first || !second) throw new Error("Two runs were started.");
  const packet = path.join(first.boardFolderPath, "queue", "TASK-0007-sort-the-list.md");
  // The three notes are 20 ms apart, so that they fall into the time in which the returns are
  // written to the same packet.
  const note = `while [ ! -e "${go}" ]; do :; done; for n in 1 2 3; do echo note $n >> "${packet}"; sleep 0.02; done`;
  const other = startProgram("sh", ["-c", note]);
  await writeFile(go, "");
  // The writer must have finished before the packet is read, or a note could be missing merely
  // because it came later.
  await once(other, "close");
  expect([(await ended(first)).returnLane, (await ended(second)).returnLane]).toEqual([
    "log-fallback",
    "log-fallback",
  ]);
  const text = readFileSync(packet, "utf8");
  for (const part of ["verdict=From codex", "verdict=From kimi", "note 1", "note 2", "note 3"]) {
    // Splitting gives two pieces when the text occurs exactly once. A lost entry would give one
    // piece and a doubled one three.
    expect(text.split(part)).toHaveLength(2);
  }
});

test("a background program that holds the output costs two seconds, and lives on", async () => {
  const { agent, dispatch, machine } = await makeRunBoard();
  // The subshell inherits the output and holds it for 4 s, longer than the 2 s that are waited,
  // while the agent itself exits with 3 straight away.
  await agent("codex", `echo last; (sleep 4; echo late; echo $$ > "${machine}/survived") & exit 3`);
  const run = await ended(await startRun(await dispatch()));
  expect(run).toMatchObject({ status: "failed", exitCode: 3 });
  const note =
    "[The agent ended, but a program it started still held its output open 2 s later. Anything that program wrote after this point was not recorded.]";
  // The exact comparison also shows that "late", printed after the wait was over, isn't in the
  // tail.
  expect(run.tail).toBe(`last\n\n${note}\n`);
  expect(readFileSync(run.logPath, "utf8")).toMatch(/\]\n\n\[exit 3\]\n$/);
  // The file is written after the sleep, so it appears only if the background program wasn't
  // killed along with the run.
  await vi.waitUntil(() => existsSync(path.join(machine, "survived")));
});

test("a program that is too old for the command says which version is needed", async () => {
  const { agent, dispatch } = await makeRunBoard();
  await agent("codex", `echo "error: unexpected argument '--ignore-rules' found" >&2; exit 2`);
  const run = await ended(await startRun(await dispatch()));
  expect(run).toMatchObject({ exitCode: 2, failureReason: "Codex 0.133 or newer is needed." });
});

// The reason is taken from an ERROR line with which the output ends; a usage trailer after it
// doesn't count as further output. If the agent wrote on after the error, the run fails without a
// reason, and with exit code 0 there is none at all. Keys are redacted in it.
test.each([
  ["ERROR: The limit is reached.\ntokens used\n2,100", 1, "failed", "The limit is reached."],
  ["ERROR: Wrong key: sk-abc123DEF456ghi789", 1, "failed", "Wrong key: [REDACTED]"],
  ["ERROR: A test failed.\nI mend it.", 1, "failed", null],
  ["ERROR: A test failed.", 0, "exited", null],
])(
  "a failed run has the reason with which its output ends: %j, exit %i",
  async (output, exitCode, status, failureReason) => {
    const { agent, dispatch } = await makeRunBoard();
    // The quoted END keeps the shell from expanding anything in the text, which goes to standard
    // error unchanged.
    await agent("codex", `cat >&2 <<'END'\n${output}\nEND\nexit ${exitCode}`);
    const run = await ended(await startRun(await dispatch()));
    expect(run).toMatchObject({ exitCode, status, failureReason });
  },
);

test("of two starts in the same instant one runs, and the lane is free again after it", async () => {
  const { agent, dispatch, machine, board } = await makeRunBoard();
  await agent("codex", `echo start >> "${machine}/starts"; sleep 0.2`);
  const input = await dispatch();
  // The same board is reached under two paths. The lane has to be recognized as the same one
  // through the link, or two agents would work on it.
  const linked = path.join(machine, "linked");
  await symlink(board, linked);
  const starts = [board, linked, linked].map((boardFolderPath) =>
    startRun({ ...input, boardFolderPath }),
  );
  const results = await Promise.allSettled(starts);
  const message =
    "start refused: TASK-0007 → Codex is already starting. Wait for it to appear in Agent runs.";
  const refused = results.filter(({ status }) => status === "rejected");
  // Matching against an array also compares its length, so exactly two starts were refused.
  expect(refused).toMatchObject([{ reason: { message } }, { reason: { message } }]);
  for (const result of results) if (result.status === "fulfilled") await ended(result.value);
  // Each process appends one line, so a single line proves a single process, whatever the three
  // promises answered.
  expect(readFileSync(path.join(machine, "starts"), "utf8")).toBe("start\n");
  await ended(await startRun(input));
  nothingHeld(board);
});

test("a lane that is held while its run waits for a slot never gets a process", async () => {
  const { board, at, agent, dispatch } = await makeRunBoard();
  await agent("codex", "echo never");
  const input = await dispatch();
  const freeSlots = await fillSlots();
  const start = startRun(input);
  // The start can reject before the expectation below is attached, and an unhandled rejection
  // would fail the test run. This handler doesn't change the promise, which still rejects there.
  start.catch(() => {});
  const waiting = await vi.waitUntil(() => listRuns().find(({ status }) => status === "queued"));
  expect(waiting.waitMessage).toMatch(/^waiting for \w+, 0 ahead — /);
  await expect(startRun(input)).rejects.toThrow(`is already queued (${waiting.runId}).`);

  const lane = laneTarget("TASK-0007", "codex", input.packetPath);
  // The hold is recorded after the first checks have passed. It is found because admitRun repeats
  // them once it has the slot.
  await appendBoardEventLine(board, holdRecord(lane, "Wait."));
  freeSlots();
  await expect(start).rejects.toThrow("supervised run refused: lane codex::TASK-0007 is HELD");
  expect(listRuns()[0]).toMatchObject({
    runId: waiting.runId,
    status: "failed",
    pid: null,
    failureReason: expect.stringContaining("is HELD"),
  });
  // The folder was made before the wait, but a log file is created only in launchRun, which this
  // start doesn't reach. For the same reason of order there is no temporary root yet.
  expect(readdirSync(at(".tavrin", "runs"))).toEqual([]);
  expect(existsSync(tempRoot())).toBe(false);
  nothingHeld(board);
});

test("a queued run that is stopped ends as killed, and can be started again", async () => {
  const { board, agent, dispatch } = await makeRunBoard();
  await agent("codex", "echo run");
  const freeSlots = await fillSlots();
  const start = startRun(await dispatch());
  const { runId } = await vi.waitUntil(() => listRuns().find(({ status }) => status === "queued"));
  await expect(retryRun(runId)).rejects.toThrow("it is queued");
  expect(await stopRun(runId)).toBe(true);
  // A cancelled start resolves with its killed record, whereas a refused one rejects. endUnstarted
  // makes this difference.
  const cancelled = await start;
  expect(cancelled).toMatchObject({
    status: "killed",
    failureReason: "Cancelled before the agent was started; nothing was spawned.",
  });
  expect(existsSync(cancelled.logPath)).toBe(false);
  // The slots were full until here, so the cancellation took effect without the start ever getting
  // one. The retry needs a free slot.
  freeSlots();
  const again = await retryRun(runId);
  expect(again.runId).not.toBe(runId);
  expect((await ended(again)).status).toBe("exited");
  nothingHeld(board);
});

test("only the command that was approved runs, also after a wait for the slot", async () => {
  const { board, at, agent, dispatch, machine } = await makeRunBoard();
  // The script prints its arguments, so the tail tells which version of the declared command was
  // run.
  await agent("myagent", 'echo "got $*"');
  const declare = (...args: string[]) =>
    writeFile(
      at(".tavrin", "agents.json"),
      JSON.stringify({
        version: 1,
        agents: [{ id: "own", name: "Own", headlessExec: { cmd: "myagent", args } }],
      }),
    );
  // Approvals are stored in this test's own folder.
  setRunConsentStorePath(path.join(machine, "user"));
  await declare("safe");
  const input = await dispatch("own");
  await expect(startRun(input)).rejects.toThrow("needs your approval");
  // The fingerprint belongs to the command as it is declared now, with "safe".
  const { fingerprint } = await describeRunCommand(board, "own");
  await approveRunCommand(board, "own", fingerprint ?? "");

  const freeSlots = await fillSlots();
  const start = startRun(input);
  start.catch(() => {});
  await vi.waitUntil(() => listRuns().some(({ status }) => status === "queued"));
  // The declaration changes while the start is queued. The entry is read anew after the wait, so
  // the earlier approval doesn't cover it.
  await declare("changed");
  freeSlots();
  await expect(start).rejects.toThrow("needs your approval");
  // The approval is tied to the command and not to the file's history, so restoring the old
  // arguments makes it valid again.
  await declare("safe");
  expect((await ended(await startRun(input))).tail).toBe("got safe\n");
  nothingHeld(board);
});

test("an agent that reports usage past the brake is warned and goes on; the next start isn't made", async () => {
  const { board, at, agent, dispatch } = await makeRunBoard();
  vi.stubEnv("CORVANE_BUDGET_CEILING", "50000");
  // The number arrives in two pieces, "50," and then "100". It is 50,100 only if the pieces are
  // joined; the first alone would stay far below the brake. The last sleep leaves time to see the
  // warning while the agent still runs.
  await agent("codex", "printf 'tokens used\\n50,'; sleep 0.2; echo 100; sleep 0.5; echo on");
  const run = await startRun(await dispatch());
  const now = () => listRuns().find(({ runId }) => runId === run.runId);
  await vi.waitUntil(() => now()?.usageWarning);
  expect(now()?.reportedTokens).toBe(50100);
  expect(now()?.usageWarning).toBe(
    "Recognized usage on this board reached 50,100 tokens (a lower bound), at or past the start brake of 50,000. This agent keeps running — warned, not stopped. New starts are refused until the brake is raised.",
  );
  const next = await dispatch("codex", "TASK-0008");
  await expect(startRun(next)).rejects.toThrow("this board has reached your start brake");
  // One log file means that the refused start left none.
  expect(readdirSync(at(".tavrin", "runs"))).toHaveLength(1);
  expect(await ended(run)).toMatchObject({
    status: "exited",
    tail: expect.stringMatching(/on\n$/),
  });
  // After the end the refusal rests on recorded usage and no longer on the running agent, hence
  // the other message.
  await expect(startRun(next)).rejects.toThrow("Recorded usage is 50100 tokens");
  nothingHeld(board);
});

test("a warning in the middle of a printed return doesn't damage it, and isn't among the agent's words", async () => {
  const { agent, dispatch } = await makeRunBoard();
  // The output stops in the middle of "state". The pauses make the warning on standard error
  // arrive between "sta" and "te", where merging the streams by arrival would break the block.
  const begin = "printf '```text\\nTAVRIN_SIGNAL:\\ntask=TASK-0007\\nsta'; sleep 0.2";
  await agent(
    "kimi",
    `${begin}; echo warning >&2; sleep 0.2; printf 'te=RETURNED\\nverdict=Done\\n\`\`\`\\n'`,
  );
  expect(await ended(await startRun(await dispatch("kimi")))).toMatchObject({
    returnLane: "log-fallback",
    words: "```text\nTAVRIN_SIGNAL:\ntask=TASK-0007\nstate=RETURNED\nverdict=Done\n```\n",
  });
});

test("Claude Code's messages are shown as they come; an early return and its usage count", async () => {
  const { board, agent, dispatch } = await makeRunBoard();
  // The usage below is 900 input and 200 output tokens, 1,100 together and past this brake. The
  // 50,000 tokens read from the cache aren't counted.
  vi.stubEnv("CORVANE_BUDGET_CEILING", "1000");
  const block = ["```text", "TAVRIN_SIGNAL:", "task=TASK-0007", "state=RETURNED", "verdict=Done"];
  // Gives a shell command that prints one message event. The JSON stays on a single line because
  // line breaks in the text are escaped.
  const say = (text: string) => {
    const event = { type: "assistant", message: { content: [{ type: "text", text }] } };
    return `cat <<'END'\n${JSON.stringify(event)}\nEND\n`;
  };
  const usage = { input_tokens: 900, cache_read_input_tokens: 50_000, output_tokens: 200 };
  const result = JSON.stringify({ type: "result", result: "That was it.", usage });
  const returned = say([...block, "```"].join("\n"));
  // The agent blocks on the pipe after its return, so the test can see that message before the
  // rest is printed. The return is then no longer the last message and must still count.
  await agent("claude", `${returned}read go < go; ${say("That was it.")}echo '${result}'`);
  const input = await dispatch("claude");
  const go = path.join(input.workspace ?? "", "go");
  // The pipe has to exist before the start, because the script opens it by its relative name in
  // the workspace.
  execFileSync("mkfifo", [go]);
  const run = await startRun(input);
  const now = () => listRuns().find(({ runId }) => runId === run.runId);
  await vi.waitUntil(() => now()?.tail.includes("verdict=Done"));
  await writeFile(go, "on\n");
  expect(await ended(run)).toMatchObject({ returnLane: "log-fallback", reportedTokens: 1100 });
  expect(readFileSync(run.logPath, "utf8")).toContain("\nThat was it.\ntokens used\n1100\n");
  await expect(startRun(await dispatch("claude", "TASK-0008"))).rejects.toThrow(
    "Recorded usage is 1100 tokens",
  );
  nothingHeld(board);
});

test("a failed start releases everything, whatever the reason", async () => {
  const { board, agent, dispatch, at } = await makeRunBoard();
  const input = await dispatch();
  const other = await dispatch("cursor");
  // Each entry is laid over a valid input, so only the named change can cause the refusal.
  const refused: [Partial<typeof input>, string][] = [
    [{ boardFolderPath: "board" }, "startRun: paths must be absolute"],
    [{ mode: "review" }, "Run mode does not match"],
    [{ workspace: null }, "Run workspace must match"],
    [other, "startRun: Cursor has no headless lane — use the launch lane instead."],
  ];
  for (const [changes, message] of refused) {
    await expect(startRun({ ...input, ...changes })).rejects.toThrow(message);
  }
  // There is no such program on the search path, only a file of that name in the copy.
  const planted = path.join(input.workspace ?? "", "codex");
  await writeFile(planted, "#!/bin/sh\necho planted\n", { mode: 0o755 });
  // The first two entries, a dot and an empty one, both stand for the current folder in a search
  // path. The planted file must not be found through either.
  vi.stubEnv("PATH", `.::${process.env.PATH}`);
  const notFound = "codex was not found on PATH";
  await expect(startRun(input)).rejects.toThrow(notFound);
  const [missing] = listRuns();
  expect(missing).toMatchObject({
    ...{ status: "failed", pid: null, couldNotStart: true, failureReason: notFound },
  });
  expect(readFileSync(missing?.logPath ?? "", "utf8")).toContain(
    `[spawn failed] Error: ${notFound}`,
  );
  // The script's interpreter is missing, which the system reports only after the start.
  const program = await agent("codex", "");
  // startRun resolves here and the error comes afterwards, so the failure is read from the ended
  // run and not from a rejection.
  await writeFile(program, "#!/none\n");
  const unread = await ended(await startRun(input));
  expect(unread).toMatchObject({
    status: "failed",
    pid: null,
    couldNotStart: true,
    failureReason: expect.stringContaining("ENOENT"),
  });
  expect(readFileSync(unread.logPath, "utf8")).toMatch(/\[process error\] .*ENOENT\n$/);
  // A file in place of the copy makes the start itself fail.
  await agent("codex", "echo x");
  const workspace = input.workspace ?? "";
  await rm(workspace, { recursive: true });
  await writeFile(workspace, "");
  // The working directory is now a file, so spawning throws at once and launchRun has to release
  // the slot, the reservation and the queue entry itself.
  await expect(startRun(input)).rejects.toThrow("spawn ENOTDIR");
  const [unstarted] = listRuns();
  expect(unstarted).toMatchObject({ status: "failed", pid: null, waitMessage: null });
  expect(readFileSync(unstarted?.logPath ?? "", "utf8")).toMatch(/\[spawn failed\] .*ENOTDIR\n$/);
  // A file in place of the folder for run logs.
  await vi.waitUntil(() => brakeReservationCounts(board).running === 0);
  await rm(at(".tavrin", "runs"), { recursive: true });
  // Appending nothing creates an empty file. The folder for logs is made after the brake was
  // reserved, so this failure shows that startOnLane drops the reservation.
  await appendFile(at(".tavrin", "runs"), "");
  await expect(startRun(input)).rejects.toThrow("EEXIST");
  nothingHeld(board);
});

const FORBIDDEN =
  "warning: Codex's Linux sandbox uses bubblewrap and needs access to create user namespaces.";

// The warning counts when Codex prints it before its first command. After "exec" the same words
// may be the content of a file, as in the second case, and from another program they mean nothing.
test.each([
  ["codex", ["user", "Sort", FORBIDDEN, "exec", "ls in /copy", " exited 1"], true],
  ["codex", ["user", "Sort", "exec", "cat notes.txt in /copy", FORBIDDEN], false],
  ["codex", ["user", "Sort", "codex", "Which list?"], false],
  ["kimi", [FORBIDDEN], false],
])("%s printing %j tells of a forbidden sandbox: %s", async (program, lines, isForbidden) => {
  const { agent, dispatch } = await makeRunBoard();
  const text = lines.map((line) => `"${line}"`).join(" ");
  // printf repeats its format for each argument, so every entry gets its own line on standard
  // error.
  await agent(program, `printf '%s\\n' ${text} >&2`);
  const run = await ended(await startRun(await dispatch(program)));
  // The comparison with true lets a missing field count as not forbidden.
  expect(run.sandboxForbidden === true).toBe(isForbidden);
});
