/*
 * Checks how running processes are read and attributed to a run. The first two tests use an
 * invented table and invented `ps` output, so nothing has to run for them. The last one starts a
 * real program and looks for it in the system's own table.
 */
import { setImmediate as nextTurn } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { startProgram } from "./processes.js";
import { findStarted, parseMacTable, readProcessTable, type TableEntry } from "./processTable.js";

const entry = (pid: number, ppid: number, changes: Partial<TableEntry> = {}): TableEntry => ({
  pid,
  ppid,
  groupId: pid,
  name: `p${pid}`,
  startMark: "1",
  label: "",
  ...changes,
});

test("what a program started is found below it, in its group and by its label, but never through this process", () => {
  const table = [
    entry(10, 1),
    entry(11, 10),
    entry(12, 11),
    // Its parent has ended.
    entry(13, 1, { groupId: 10 }),
    entry(14, 1, { label: "run-1" }),
    entry(15, 14),
    entry(16, 1, { label: "run-2" }),
    entry(17, 1),
    // The run opened a terminal, in which the application that reads the table was started.
    entry(18, 1, { label: "run-1" }),
    entry(process.pid, 18, { groupId: 18, label: "run-1" }),
    entry(19, process.pid, { groupId: 18 }),
  ];
  // Only 10 is known at first. It leads to 11 and 12 by parent and to 13 by group, while the label
  // gives 14, which leads to 15. 18 has the label too, but is an ancestor of this process and
  // therefore spared. Spared entries aren't followed, so 19 isn't reached through them.
  const found = findStarted(table, "run-1", ({ pid }) => pid === 10);
  expect(found.map(({ pid }) => pid).sort()).toEqual([10, 11, 12, 13, 14, 15]);
});

test("macOS' table tells a process' start and its label", () => {
  const text = `
    1     0     1 Ss   Mon Mar  2 08:00:00 2026     /sbin/launchd
  812     1   812 S    Mon Mar  2 09:15:07 2026     /usr/local/bin/node serve.js --port 80 HOME=/Users/ana CORVANE_RUN_ID=run-1 PATH=/bin
  813   812   812 Z    Mon Mar  2 09:15:08 2026     (node)
`;
  // 813 is missing because its state is Z: it has ended and only its parent hasn't noticed.
  expect(parseMacTable(text)).toMatchObject([
    { pid: 1, name: "launchd", label: "" },
    { pid: 812, ppid: 1, groupId: 812, name: "node", label: "run-1" },
  ]);
  expect(parseMacTable(text)[1]?.startMark).toBe("Mon Mar  2 09:15:07 2026");
});

test("whoever asks during a reading shares the next one, and gets no older answer", async () => {
  void readProcessTable();
  // The first reading begins in a promise callback. After this turn it is under way, so the child
  // starts during it, and both later calls must wait for a fresh reading.
  await nextTurn();
  const child = startProgram(process.execPath, ["-e", "setInterval(() => {}, 99)"]);
  onTestFinished(() => void child.kill());
  const [one, other] = await Promise.all([readProcessTable(), readProcessTable()]);
  expect(one).toContainEqual(expect.objectContaining({ pid: child.pid }));
  // The very same array shows that the two callers shared one reading.
  expect(other).toBe(one);
});
