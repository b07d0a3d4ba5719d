/*
 * Runs scanAgentSignalSources on real files in a temporary folder and checks which it returns, in
 * what order, and what it reports about the rest. The put helper writes files with chosen ages,
 * since the order depends on them, and scan supplies the two board folders with their depths.
 * Packets may name a repository in their text, which leads the scan on to that repository's
 * docs/audits folder. The last test keeps one memory across several scans, so its steps build on
 * each other and can't be reordered.
 */
import { mkdir, symlink, utimes, writeFile } from "node:fs/promises";
import path from "node:path";
import { beforeEach, expect, it, vi } from "vitest";
import { makeFolder } from "../platform/testing/folders.js";
import { reportTargetFromBoardMarkdown } from "./returns/signalRecord.js";
import {
  type SignalScanLimits,
  type SignalScanMemory,
  scanAgentSignalSources,
} from "./signalScan.js";

let base: string;

beforeEach(async () => {
  // The folders above a board don't matter.
  base = path.join(await makeFolder(), "artifacts", "board");
});

/** A higher `age` makes the file older. */
async function put(file: string, text = "x", age = 0): Promise<string> {
  const full = path.join(base, file);
  await mkdir(path.dirname(full), { recursive: true });
  await writeFile(full, text);
  // The times are seconds since 1970, so an age of 5 gives 999,995. Setting them by hand keeps the
  // order independent of how fast the files are written.
  await utimes(full, 1_000_000 - age, 1_000_000 - age);
  return full;
}

const scan = (
  limits: Partial<SignalScanLimits> = {},
  registryRoots: string[] = [],
  memory?: SignalScanMemory,
) =>
  scanAgentSignalSources({
    ...(memory && { memory }),
    boardRoots: [
      { root: path.join(base, "queue"), maxDepth: 1 },
      { root: path.join(base, "inbox"), maxDepth: 2 },
    ],
    registryRoots,
    deriveReportTarget: reportTargetFromBoardMarkdown,
    limits,
  });

const namesOf = (sources: { path: string }[]) =>
  sources.map((source) => path.relative(base, source.path));

// With depth 2, inbox/codex/sub/e.md is still reached but the file in deeper isn't. The name
// artifacts shuts out a folder, not the file artifacts.md.
it("reads the board newest first, then the report folders that it names", async () => {
  const repository = path.join(base, "Repo");
  await put("queue/a.md", `Source: ${path.join(repository, "plan.md")}`, 5);
  await put("queue/b.MD", `Mission source: ${repository}`, 5);
  await put("queue/c.md", "Source: relative/path", 1);
  await put("queue/d.md", "Source: /nowhere/at/all", 9);
  await put("inbox/codex/sub/e.md", "x", 2);
  await put("inbox/codex/sub/deeper/f.md");
  await put("queue/artifacts/g.md");
  await put("queue/.tavrin/g.md");
  await put("queue/artifacts.md", "x", 10);
  await put("queue/h.txt");
  await put("Repo/plan.md");
  await put("Repo/docs/audits/r.md", "report", 7);
  await put("Repo/docs/audits/artifacts/g.md");
  await symlink(path.join(repository, "plan.md"), path.join(base, "queue", "link.md"));
  await put("tasks/TASK-0001-linked.md", "", 8);
  const packet = path.join(base, "queue", "TASK-0001-linked.md");
  // Unlike link.md, this link is followed. It takes its place by the age of its target, 8, between
  // b.MD with 5 and d.md with 9; the link itself was made just now.
  await symlink(path.join(base, "tasks", "TASK-0001-linked.md"), packet);
  const result = await scan({}, [path.join(base, "repo", "docs", "audits")]);
  expect(namesOf(result.sources)).toEqual([
    "queue/c.md",
    "inbox/codex/sub/e.md",
    "queue/a.md",
    "queue/b.MD",
    "queue/TASK-0001-linked.md",
    "queue/d.md",
    "queue/artifacts.md",
  ]);
  // The spelling in the agent list was found first but doesn't exist here, because this disk
  // distinguishes letter case.
  expect(result).toMatchObject({ reportRootsScanned: 1, candidatesFound: 7, deferrals: [] });
  // Without the agent list, the spelling from the packets is used and the report is found. Its age
  // of 7 would put it before d.md, but report folders come after the whole board.
  expect(namesOf((await scan()).sources).at(-1)).toBe("Repo/docs/audits/r.md");
});

it("looks at no place that it mustn't, whoever names it", async () => {
  const strange = path.join(base, "Strange");
  await put("Strange/docs/audits/r.md", "report");
  await put("queue/a.md", `Source: ${strange}`);
  // The folder is named twice, by the agent list and by the packet, so the refusal has to hold for
  // both ways.
  const scanned = (mayLookAt: (place: string) => boolean) =>
    scanAgentSignalSources({
      boardRoots: [{ root: path.join(base, "queue"), maxDepth: 1 }],
      registryRoots: [path.join(strange, "docs", "audits")],
      deriveReportTarget: reportTargetFromBoardMarkdown,
      mayLookAt,
    });
  expect(namesOf((await scanned(() => true)).sources)).toHaveLength(2);
  const { sources } = await scanned((place) => !place.startsWith(strange));
  expect(namesOf(sources)).toEqual(["queue/a.md"]);
});

it("goes on when a folder can't be listed, and names it", async () => {
  await put("queue/a.md", "", 1);
  // Here docs is a regular file, so listing a folder below it fails with ENOTDIR.
  const blocked = path.join(path.dirname(await put("Repo/docs")), "docs", "audits");
  const { sources, skipped } = await scan({}, [blocked]);
  expect(namesOf(sources)).toEqual(["queue/a.md"]);
  const reason = "can't be listed (ENOTDIR); its signals are NOT ingested until it can";
  expect(skipped).toEqual([{ path: blocked, reason }]);
});

it("says what each limit left out", async () => {
  for (const [index, name] of ["a", "b", "c", "d"].entries()) {
    // The inner put creates the file that the packet names, so each packet leads to a different
    // repository.
    await put(`queue/${name}.md`, `Source: ${await put(`${name}/x`)}`, index);
  }
  const large = await put("queue/large.md", "x".repeat(2000));
  // The large file is as new as a.md but takes none of the two places, so a and b are read and c
  // and d deferred. Only the packets that were read name report folders: two are named, one is
  // allowed, one is deferred.
  const result = await scan({ maxFiles: 2, maxFileBytes: 1000, maxReportRoots: 1 });
  expect(namesOf(result.sources)).toEqual(["queue/a.md", "queue/b.md"]);
  expect(result.skipped).toEqual([
    {
      path: large,
      reason:
        "exceeds the 1000-byte per-file cap (2000 bytes); its signals are NOT ingested until it shrinks",
    },
  ]);
  expect(result.deferrals.map(({ axis, deferred }) => [axis, deferred])).toEqual([
    ["files", 2],
    ["reportRoots", 1],
  ]);
  const few = await scan({ maxCandidates: 3, maxTotalBytes: 150 });
  expect(few.deferrals.map(({ axis }) => axis)).toContain("candidates");
  // Five files lie in the queue, so the search stopped before it had seen them all.
  expect(few.candidatesFound).toBe(3);
});

it("reads a file again only when it has changed, or could have without a trace", async () => {
  const repository = path.join(base, "Repo");
  await put("Repo/docs/audits/r.md", "report", 7);
  const packet = await put("queue/a.md", `Mission source: ${repository}`);
  const memory: SignalScanMemory = { files: new Map(), knows: () => true };
  const read = async () => {
    const { sources } = await scan({}, [], memory);
    return sources.map(({ content }) => content !== undefined);
  };
  // Nothing is skipped yet, even on the second scan, because the files were written a moment ago.
  // Their modification time can't show this, since put sets it far in the past.
  expect([await read(), await read()]).toEqual([
    [true, true],
    [true, true],
  ]);
  const later = vi.spyOn(Date, "now").mockReturnValue(Date.now() + 10_000);
  // Ten seconds on, one more full reading is needed before the memory can be relied on. The scan
  // after it still lists the report, although only the packet's text names its folder, so the
  // target must have been remembered too.
  expect([await read(), await read()]).toEqual([
    [true, true],
    [false, false],
  ]);
  // The new text has the same length and put sets the same modification time, so neither reveals
  // the change. The folder in capitals doesn't exist, which leaves the packet as the single
  // source.
  await put("queue/a.md", `Mission source: ${repository.toUpperCase()}`);
  expect(await read()).toEqual([true]);
  later.mockRestore();
  // The memory still holds an entry for the packet, but a file that knows denies has to come with
  // its content again.
  memory.knows = (file) => file !== packet;
  expect(await read()).toEqual([true]);
});
