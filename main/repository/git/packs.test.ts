/*
 * Checks, with real repositories, that objects get from single files into packs and that commits
 * stay readable from there. Tests replace, cut, delete or link the files under `.git/objects`,
 * then call takeIntoPacks or one of the `require` functions, and look at the files, the packs or
 * the error. Some wrap runProgram, to act between two git commands or to count them. These
 * wrappers have to be restored, or later tests would run with them.
 */
import { createHash, randomBytes } from "node:crypto";
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import { PassThrough, Readable } from "node:stream";
import { constants, deflateRawSync, deflateSync } from "node:zlib";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import * as processes from "../../platform/processes.js";
import { makeTestFolder, makeTestRepository, type TestFolder } from "../testing/testRepository.js";
import { takeIntoPacks } from "./packs.js";
import { runGit } from "./runner.js";
import { stopTidying, tidyUp } from "./tidying.js";
import {
  requireCommitted,
  requireHistory,
  requireReadable,
  requireReadableCommit,
} from "./trueObjects.js";

let root: TestFolder;
beforeEach(() => {
  root = makeTestFolder();
});
afterEach(() => root.remove());

/**
 * Gives the folders, not the files in them. Names of two characters leave out `info` and `pack`.
 */
const singlesOf = (top: string) =>
  readdirSync(path.join(top, ".git/objects"))
    .filter((name) => name.length === 2)
    .map((name) => path.join(top, ".git/objects", name));

/**
 * Git splits an id after two characters: the object ab12… lies in the folder `ab` under the name
 * `12…`.
 */
const storedIn = (top: string, id: string) =>
  path.join(top, ".git/objects", id.slice(0, 2), id.slice(2));

test.each(["sha1", "sha256"])(
  "what was committed stays when its files are deleted (%s)",
  async (format) => {
    const top = path.join(root.path, "shop");
    const { git, write } = makeTestRepository(root.path, { ignored: "" });
    git("init", "--quiet", `--object-format=${format}`, top);
    // The large text repeats itself, so its stored file is small and isWhole unpacks it in one go.
    // The empty one has the size 0, which BEGINNING has to accept.
    write({ "shop/large.txt": "0123456789".repeat(100_000), "shop/empty.txt": "" });
    const shop = (...command: string[]) => git("-C", top, ...command);
    shop("add", ".");
    shop("commit", "--quiet", "--message", "One");
    // An annotated tag is an object of its own, and a stash consists of commits that no branch
    // has. Both must get into the pack too.
    shop("tag", "--annotate", "--message", "First", "one");
    write({ "shop/large.txt": "kept aside" });
    shop("stash");
    const commit = shop("rev-parse", "HEAD");
    await takeIntoPacks(top);
    // From here on, git can read these objects from packs alone.
    for (const folder of singlesOf(top)) rmSync(folder, { recursive: true });
    expect(shop("fsck", "--full", "--no-dangling")).toBe("");
    expect(shop("show", "stash:large.txt")).toBe("kept aside");
    await expect(requireCommitted(top, commit)).resolves.toBeUndefined();
    // Nothing new, no new pack.
    const packs = () => readdirSync(path.join(top, ".git/objects/pack"));
    const before = packs();
    // The single files are gone, so packSingles finds no id and returns before it makes a pack.
    await takeIntoPacks(top);
    expect(packs()).toEqual(before);
  },
);

test.each([
  ["--depth=1", "file://"],
  ["--shared", ""],
])("nothing is missing in a clone made with %s", async (kind, protocol) => {
  const { top, git, commit } = makeTestRepository(path.join(root.path, "shop"));
  // A second commit, so that a clone with a depth of 1 really leaves one out.
  commit({ "list.txt": "" });
  const clone = path.join(root.path, "clone");
  git("clone", "--quiet", kind, protocol + top, clone);
  const head = git("-C", clone, "rev-parse", "HEAD");
  await expect(requireHistory(clone, head, null)).resolves.toBeUndefined();
});

test("what git would prefer to a pack is deleted before it reads that, and refused where it can't be", async () => {
  const { top, git, commit } = makeTestRepository(path.join(root.path, "shop"));
  commit({ "list.txt": "sorted\n", "other.txt": "" });
  const clone = path.join(root.path, "clone");
  git("clone", "--quiet", "--shared", top, clone);
  const revisions = ["HEAD", "HEAD:list.txt", "HEAD:other.txt"];
  const [head = "", id = "", other = ""] = git("rev-parse", ...revisions).split("\n");
  // The clone comes first, while the repository that it borrows from still has its true files.
  for (const place of [clone, top]) {
    await requireCommitted(place, head);
    const list = storedIn(place, id);
    rmSync(list, { force: true });
    mkdirSync(path.dirname(list), { recursive: true });
    // A well-formed object whose size is right, as "worse" and its line feed are 6 bytes. Only its
    // hash tells that it isn't the one that the id names.
    writeFileSync(list, deflateSync("blob 6\0worse\n"));
    // Only `other` is asked for here, so the replaced file of another object stays where it is.
    await requireReadable(place, new Set([other]));
    expect(existsSync(list)).toBe(true);
    await requireReadableCommit(place, head);
    expect(existsSync(list)).toBe(false);
    expect(git("-C", place, "cat-file", "blob", id)).toBe("sorted");
    // A folder can't be deleted like a file, so git would still meet it before the pack. The error
    // names the object by the first eight characters of its id.
    mkdirSync(list);
    await expect(requireReadableCommit(place, head)).rejects.toThrow(`object ${id.slice(0, 8)}`);
  }
});

test("nor is a copy made with what an agent stores in place of a text that wasn't fetched", async () => {
  const { top, git } = makeTestRepository(path.join(root.path, "shop"));
  git("config", "uploadpack.allowFilter", "true");
  const clone = path.join(root.path, "clone");
  // The filter leaves out the texts of files, and without `--no-checkout` git would fetch them at
  // once to fill the folder.
  git("clone", "--quiet", "--no-checkout", "--filter=blob:none", `file://${top}`, clone);
  const [head = "", id = ""] = git("rev-parse", "HEAD", "HEAD:README.md").split("\n");
  // A text that was never fetched is no reason to refuse. It becomes one below, when a file with
  // other content takes its place and no pack has the true one.
  await requireReadableCommit(clone, head);
  mkdirSync(path.dirname(storedIn(clone, id)), { recursive: true });
  writeFileSync(storedIn(clone, id), deflateSync("blob 6\0worse\n"));
  await expect(requireReadableCommit(clone, head)).rejects.toThrow("as committed");
});

test("a whole file stays beside a pack, which can be damaged or deleted by git", async () => {
  const { top, git, write } = makeTestRepository(path.join(root.path, "shop"));
  write({ "list.txt": "not committed yet" });
  const id = git("hash-object", "-w", "list.txt");
  await takeIntoPacks(top);
  // No commit contains this text, so git leaves it out of the new pack and deletes the old one.
  // The single file is then the last copy.
  git("repack", "-a", "-d", "--quiet");
  expect(git("cat-file", "blob", id)).toBe("not committed yet");
});

test("what git moves into a pack of its own meanwhile isn't missing", async () => {
  const { top, git, head } = makeTestRepository(path.join(root.path, "shop"));
  const run = processes.runProgram;
  const runs = vi.spyOn(processes, "runProgram").mockImplementation(async (...call) => {
    const result = await run(...call);
    // When it is packSingles that asks, the files it has just listed are gone before it reads
    // them. isWhole then gives false for each, though git's new pack has them.
    if (JSON.stringify(call).includes("--batch-check")) git("gc", "--quiet");
    return result;
  });
  onTestFinished(() => runs.mockRestore());
  await expect(requireCommitted(top, await head())).resolves.toBeUndefined();
});

test("damage elsewhere stops nobody, and a deleted file is named", async () => {
  const { top, git, commit, head } = makeTestRepository(path.join(root.path, "shop"));
  const first = await head();
  commit({ "list.txt": "unsorted\n", "notes.txt": "" });
  const notes = storedIn(top, git("rev-parse", "HEAD:notes.txt"));
  // Git stores its objects write-protected, so the file is deleted before another is written in
  // its place.
  rmSync(notes);
  writeFileSync(notes, "damaged");
  rmSync(storedIn(top, git("rev-parse", "HEAD:list.txt")));
  // The first commit contains neither of the two files, so their loss doesn't concern it.
  await expect(requireCommitted(top, first)).resolves.toBeUndefined();
  await expect(requireCommitted(top, await head())).rejects.toThrow(
    "no longer has list.txt, notes.txt as committed",
  );
});

test("a large file is packed, and others like it that are damaged or of another size stop nobody", async () => {
  const { top, write, git } = makeTestRepository(path.join(root.path, "shop"));
  const [whole = "", cut = "", wrong = ""] = ["whole", "cut", "wrong"].map((name) => {
    // Random text hardly gets smaller, so the stored file exceeds SMALL_BYTES and is read in
    // pieces by unpackLarge.
    write({ [name]: randomBytes(200_000).toString("latin1") });
    return git("hash-object", "-w", name);
  });
  const begun = readFileSync(storedIn(top, cut)).subarray(0, 100_000);
  // The first ends in the middle of its packed data, so unpacking fails. The second gives a size
  // with more digits than BEGINNING takes, so lengthOfObject returns -1 and the first piece is
  // already too much.
  const changed = [
    [cut, begun],
    [wrong, deflateSync("blob 999999999999\0short")],
  ] as const;
  for (const [id, text] of changed) {
    // Git lets nobody write to it.
    rmSync(storedIn(top, id));
    writeFileSync(storedIn(top, id), text);
  }
  await takeIntoPacks(top);
  const packs = path.join(top, ".git/objects/pack");
  // Newer versions of git add a list of the objects' order.
  const isMore = (name: string) => !/\.(?:pack|rev)$/.test(name);
  // One index and nothing else also means that no unfinished pack was left behind.
  const [index = "", ...others] = readdirSync(packs).filter(isMore);
  const packed = git("verify-pack", "-v", path.join(packs, index));
  expect([whole, cut, wrong].map((id) => packed.includes(id))).toEqual([true, false, false]);
  expect(others).toEqual([]);
});

test("a pack that git can't take in, as on a full disk, keeps nobody waiting", async () => {
  const { top, write, git } = makeTestRepository(path.join(root.path, "shop"));
  // More than the streams between the two commands can hold, so pack-objects can't finish unless
  // somebody keeps reading.
  write({ large: randomBytes(2 ** 20).toString("latin1") });
  git("hash-object", "-w", "large");
  const run = processes.runProgram;
  const runs = vi.spyOn(processes, "runProgram").mockImplementation(async (program, call, how) => {
    // Only index-pack gets a stream as its input here. All other commands run as usual.
    if (!(how?.input instanceof Readable)) return await run(program, call, how);
    // Nobody reads from this pipe, so it fills up and holds back the pack. makePack has to detach
    // it and let the rest flow away, or it would wait for pack-objects forever.
    const pipe = how.input.pipe(new PassThrough());
    const ended = await run(program, call, { ...how, input: "" });
    // The system closes it a moment later.
    setImmediate(() => pipe.destroy());
    return ended;
  });
  onTestFinished(() => runs.mockRestore());
  // That index-pack is named shows that pack-objects came to its end: makePack reports a failure
  // of that one first.
  await expect(takeIntoPacks(top)).rejects.toThrow("index-pack --stdin failed");
});

test("an object that git refuses, or that unpacks without end, holds up no other", async () => {
  const { top, head } = makeTestRepository(path.join(root.path, "shop"));
  const store = (content: string, stored: Buffer = deflateSync(content)) => {
    // The id is made from the content, so the hash matches even where the beginning is wrong. Each
    // object has to be refused for another reason.
    const id = createHash("sha1").update(content).digest("hex");
    mkdirSync(path.dirname(storedIn(top, id)), { recursive: true });
    writeFileSync(storedIn(top, id), stored);
  };
  // Nothing at all, an unknown kind, three ways to write a size that git doesn't use, and a size
  // far above the 3 bytes that follow.
  const refused = [
    "",
    "file 3\0abc",
    "blob 03\0abc",
    "blob +3\0abc",
    "blob  3\0abc",
    "blob 999999999\0abc",
  ];
  for (const content of refused) store(content);
  const large = `0${randomBytes(200_000).toString("hex")}`;
  for (const content of ["blob 3\0abc", `blob ${large.length}\0${large}`]) {
    // Content and id are right, but four bytes follow the packed data. The short object goes
    // through unpackSmall and the long one through unpackLarge, and both must notice that not all
    // was used.
    store(content, Buffer.concat([deflateSync(content), Buffer.from("more")]));
  }
  const finishFlush = constants.Z_FULL_FLUSH;
  // A full flush ends the data without marking it as the last, so copies of it can be joined into
  // one long stream.
  const zeros = deflateRawSync(Buffer.alloc(2 ** 26), { finishFlush });
  for (const beginning of ["blob 5\0", "blob 99999999999\0"]) {
    const begun = deflateSync(beginning, { finishFlush });
    // 500 times 64 MiB make about 31 GiB of zeros. With "blob 5", `take` stops once more than 7 +
    // 5 = 12 bytes have come; the other size has too many digits and stops at the first piece.
    store(beginning, Buffer.concat([begun, ...Array<Buffer>(500).fill(zeros)]));
  }
  const start = performance.now();
  await expect(requireCommitted(top, await head())).resolves.toBeUndefined();
  expect(performance.now() - start).toBeLessThan(15_000);
});

test("a commit that was found whole isn't searched again, unless one of its packs is gone", async () => {
  const { top, head } = makeTestRepository(path.join(root.path, "shop"));
  const commit = await head();
  const runs = vi.spyOn(processes, "runProgram");
  await requireCommitted(top, commit);
  // Forgets the commands of the first search, so that only those of the second would count.
  runs.mockClear();
  await requireCommitted(top, commit);
  expect(runs).not.toHaveBeenCalled();
  for (const folder of singlesOf(top)) rmSync(folder, { recursive: true });
  // The remembered answer must not outlive the packs that it was based on.
  rmSync(path.join(top, ".git/objects/pack"), { recursive: true });
  await expect(requireCommitted(top, commit)).rejects.toThrow("as committed");
});

test("a link in place of a folder costs no other repository a file", async () => {
  const { top, git, commit } = makeTestRepository(path.join(root.path, "shop"));
  const other = path.join(root.path, "other");
  // The copy has the same ids, so a tidying that followed the links would take its files for ones
  // that are already packed.
  cpSync(top, other, { recursive: true });
  await takeIntoPacks(top);
  const before = singlesOf(other);
  for (const folder of singlesOf(top)) {
    rmSync(folder, { recursive: true });
    symlinkSync(path.join(other, ".git/objects", path.basename(folder)), folder);
  }
  // Every object is packed already; what matters here is that singleObjects removes the links
  // while it lists the files.
  await takeIntoPacks(top);
  expect(singlesOf(top)).toEqual([]);
  commit({ "list.txt": "" });
  git("gc", "--quiet");
  expect(singlesOf(other)).toEqual(before);
  // The comparison above sees only the folders' names, which would stay the same if the files in
  // them were deleted.
  expect(before.every((folder) => readdirSync(folder).length > 0)).toBe(true);
});

test("git joins many packs only when it is asked to tidy up", async () => {
  const { top, git, commit } = makeTestRepository(path.join(root.path, "shop"));
  // With this limit, two packs are enough for git's automatic tidying to join them.
  git("config", "gc.autoPackLimit", "1");
  for (const text of ["1", "2", "3"]) {
    commit({ "list.txt": text });
    await takeIntoPacks(top);
  }
  // `isPack` is declared only on the next line, which works because nobody calls `packs` before
  // that.
  const packs = () => readdirSync(path.join(top, ".git/objects/pack")).filter(isPack).length;
  const isPack = (name: string) => name.endsWith(".pack");
  // A merge is one of the commands after which git may tidy up by itself.
  await runGit(top, ["merge", "--quiet", "HEAD"]);
  await tidyUp(top, async () => false);
  // An agent starts after the look for agents.
  await tidyUp(top, async () => {
    // The stop comes while tidyUp is still asking, so the `true` that follows must not start
    // anything.
    void stopTidying(path.join(top, ".git"));
    return true;
  });
  // Neither the merge, nor a refusal, nor a tidying that was stopped has joined the packs of the
  // three rounds.
  expect(packs()).toBe(3);
  await tidyUp(top, async () => true);
  expect(packs()).toBe(1);
  expect(singlesOf(top)).toEqual([]);
});
