/*
 * Tests the fixing of a task's exam on real git repositories in a temporary folder. Most cases
 * make a repository called shop and a copy of it, let noteCheckInputsAhead read the inputs early,
 * and hand the result to captureConfigPin, which reuses what is still valid and reads the rest.
 * Others cover the comparison of exam hashes, failing reads, the number of git calls and the time
 * limit. The folder is shared through a variable that is set anew before each test and removed
 * afterwards.
 */
import { execFileSync } from "node:child_process";
import { chmodSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { measureProcessorTime } from "../../../common/lib/testing/processorTime.js";
import { prepareWorkspace } from "../../copies/agentBridge.js";
import {
  makeTestFolder,
  makeTestRepository,
  repositoryAt,
  type TestFolder,
  type TestRepository,
} from "../../repository/testing/testRepository.js";
import { captureConfigPin, isSameExam, noteCheckInputsAhead, readConfigHashes } from "./examPin.js";

let folder: TestFolder;
beforeEach(() => {
  folder = makeTestFolder();
});
afterEach(() => folder.remove());

/**
 * A function, because the folder has no value until beforeEach has run.
 */
const shop = () => path.join(folder.path, "shop");

/**
 * Returns the repository of the copy, not of the shop, so a commit made through it moves the
 * copy's head.
 */
async function makeCopy(files: Record<string, string>): Promise<TestRepository> {
  makeTestRepository(shop(), files);
  return repositoryAt((await prepareWorkspace(shop(), "codex", "TASK-1")).workspace);
}

it("holds the digests, the commit and every input, read ahead or now", async () => {
  const empty = "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855";
  const copy = await makeCopy({
    ".corvane/verify.json": '{"checks":[{"command":["./run"]}]}',
    ".corvane/policy.json": "",
  });
  // The letter case differs from the one that makeCopy used, and the same folder must still be
  // found.
  const ahead = await noteCheckInputsAhead(shop(), "Codex", "task-1");
  expect(ahead).toMatchObject({ path: copy.top, copy: { head: copy.git("rev-parse", "HEAD") } });
  const pin = await captureConfigPin(copy.top, "cv/codex/TASK-1", { ahead, boundMs: 2000 });
  expect(pin).toMatchObject({
    sandboxWorkspace: copy.top,
    sandboxBranch: "cv/codex/TASK-1",
    sandboxHeadCommit: copy.git("rev-parse", "HEAD"),
    verifyConfig: { present: true },
    policyConfig: { present: true, sha256: empty },
  });
  // Path, commit and git folder all match, so every record read ahead is reused.
  expect(pin.checkInputs.inputs).toEqual(ahead?.records);
  // The check's command ./run becomes the key run. No such file was made, and its absence is
  // recorded too.
  expect(pin.checkInputs.inputs).toContainEqual({ at: "run", state: "absent" });
});

it.each<[what: string, changed: string, isSame: boolean]>([
  ["formatted", '{\r\n  "a": [1, 2],\r\n  "b": { "c": "x", "d": 1 }\r\n}\r\n', true],
  ["with its members in another order", '{"b":{"d":1,"c":"x"},"a":[1,2]}', true],
  ["with a list in another order", '{"a":[2,1],"b":{"c":"x","d":1}}', false],
  ["with another value", '{"a":[1,2],"b":{"c":"y","d":1}}', false],
  ["that is no JSON", '{"a":[1,2],"b":{"c":"x","d":1}}}', false],
])("an exam %s counts as what it says", async (_, changed, isSame) => {
  const hashOf = async (text: string) =>
    (await readConfigHashes(async () => Buffer.from(text))).verifyConfig;
  const pinned = await hashOf('{"a":[1,2],"b":{"c":"x","d":1}}');
  const now = await hashOf(changed);
  expect(isSameExam(pinned, now)).toBe(isSame);
  // This matters for the text that is no JSON: it has no value hash, so equality rests on the hash
  // of its bytes.
  expect(isSameExam(now, await hashOf(changed))).toBe(true);
  // Pins of earlier versions hold only this.
  expect(isSameExam({ present: true, sha256: pinned.sha256 }, now)).toBe(false);
});

it("reads the copy's own inputs again after a commit, but not the folders above", async () => {
  const copy = await makeCopy({ a: "" });
  // With a bound of 0 the deadline has passed at once, so records from this early reading can be
  // told apart by their state unread.
  const ahead = await noteCheckInputsAhead(shop(), "codex", "TASK-1", { boundMs: 0 });
  // The new head makes the early records of the copy itself invalid. .npmrc is read again and
  // found absent, while ../.npmrc keeps its unread state.
  copy.commit({ new: "" });
  const { checkInputs } = await captureConfigPin(copy.top, "b", { ahead });
  const stateOf = (key: string) => checkInputs.inputs.find(({ at }) => at === key)?.state;
  expect([stateOf(".npmrc"), stateOf("../.npmrc")]).toEqual(["absent", "unread"]);
});

it("notes the folders above a copy that isn't made yet, and the first one with its links", async () => {
  const { git } = makeTestRepository(shop());
  const ahead = await noteCheckInputsAhead(shop(), "codex", "TASK-1");
  expect(ahead?.copy).toBeNull();
  expect(ahead?.path).toBe(path.join(folder.path, "shop-worktrees", "codex-TASK-1"));
  // The folder directly above the copy is left out of the early reading, since its links to
  // neighbours appear only with the copy.
  expect(ahead?.records.every(({ at }) => at.startsWith("../"))).toBe(true);
  const copy = ahead?.path ?? "";
  git("worktree", "add", "--quiet", copy);
  // Made after the early reading, so the pin can only show a link if it reads this key now. The
  // state is link even though nothing exists at the target.
  symlinkSync("../node_modules", path.join(copy, "../node_modules"));
  const { inputs } = (await captureConfigPin(copy, "b", { ahead })).checkInputs;
  expect(inputs.find(({ at }) => at === "../node_modules/.bin")?.state).toBe("link");
  // The temporary folder itself lies in no work tree, which gives null and not an error.
  expect(await noteCheckInputsAhead(folder.path, "codex", "TASK-1")).toBeNull();
});

it("fails when an exam file is there and can't be read", async () => {
  const top = path.join(folder.path, "plain");
  // With a file in place of the folder, reading fails with ENOTDIR. Only ENOENT may count as an
  // absent exam file.
  makeTestRepository(top, { ".corvane": "a file" });
  await expect(captureConfigPin(top, "b")).rejects.toThrow("ENOTDIR");
});

it("asks git five times at most for a copy that is there", async () => {
  await makeCopy({ a: "" });
  const ahead = await noteCheckInputsAhead(shop(), "codex", "TASK-1");
  const log = path.join(folder.path, "calls");
  const ownPath = process.env.PATH;
  // Looked up before PATH changes; otherwise the wrapper would find and call itself.
  const git = execFileSync("which", ["git"], { encoding: "utf8" }).trim();
  // Adds one line to the log for each call and then runs the real git. The early reading above
  // isn't counted, because it ran before the wrapper was in place.
  writeFileSync(
    path.join(folder.path, "git"),
    `#!/bin/sh\necho x >> "${log}"\nexec "${git}" "$@"\n`,
  );
  chmodSync(path.join(folder.path, "git"), 0o755);
  process.env.PATH = `${folder.path}:${ownPath}`;
  try {
    const { workspace, branch } = await prepareWorkspace(shop(), "codex", "TASK-1");
    await captureConfigPin(workspace, branch, { ahead });
  } finally {
    // The environment belongs to the whole process, so it is restored even if the calls fail.
    process.env.PATH = ownPath;
  }
  expect(readFileSync(log, "utf8").trim().split("\n").length).toBeLessThanOrEqual(5);
});

it("respects its time limit with a large folder of programs", async () => {
  const { top } = await makeCopy({ a: "" });
  const programs = path.join(folder.path, "node_modules", ".bin");
  mkdirSync(programs, { recursive: true });
  // 10,000 files of 3,000 bytes are 30 MB, which is within the limits of 10,000 entries and 64 MB.
  // The expected state is therefore unread, from lack of time, and not too_large.
  for (let n = 0; n < 10_000; n += 1) writeFileSync(path.join(programs, `${n}`), "x".repeat(3000));
  // Started after the files are written, so that the setup doesn't count.
  const spent = measureProcessorTime();
  const { checkInputs } = await captureConfigPin(top, "b", { boundMs: 100 });
  expect(spent()).toBeLessThan(1000);
  expect(checkInputs.inputs).toContainEqual({ at: "../../node_modules/.bin", state: "unread" });
  // Running out of time on the large folder must not cost the small inputs their states.
  expect(checkInputs.inputs).toContainEqual({ at: ".npmrc", state: "absent" });
});
