/*
 * Builds a worktree copy beside an operator's repository in a temporary folder, then checks which
 * commands and files `orderedCommands` lets an agent use there. The pin in the dispatch decides
 * which version of the checks counts: the copy's file is tried first, then the repository's, and
 * neither is used if its hash doesn't match. Later tests vary the settings, the new files and the
 * project's own configuration, which can close what the pin would allow.
 */
import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { sha256 } from "../../platform/sha256.js";
import { makeFolder } from "../../platform/testing/folders.js";
import { makeTestRepository } from "../../repository/testing/testRepository.js";
import { readConfigHashes } from "../../verify/inputs/examPin.js";
import { orderedCommands, pythonPathOfChecks } from "./orderedCommands.js";

const verifyFile = (...command: string[]) =>
  JSON.stringify({ checks: [{ name: "unit", command }] });
/**
 * Ends in a Windows line end on purpose. Without the `\r`, the bytes have another hash, and only
 * the attempt with converted line ends matches the pin.
 */
const PINNED = `${verifyFile("npm", "test")}\r\n`;
const CHANGED = verifyFile("sh", "evil.sh");

/**
 * Returns the copy's folder. The repository must be its sibling `shop`, because the code under
 * test derives that place from the copy's path. Null leaves the file out, but its folder still
 * exists.
 */
async function makeCopy(inCopy: string | null, inRepository: string | null): Promise<string> {
  const root = await makeFolder();
  const copy = path.join(root, "shop-worktrees", "claude-TASK-0001");
  const places = [
    [copy, inCopy],
    [path.join(root, "shop"), inRepository],
  ] as const;
  for (const [folder, text] of places) {
    await mkdir(path.join(folder, ".corvane"), { recursive: true });
    await mkdir(path.join(folder, ".git"), { recursive: true });
    if (text) await writeFile(path.join(folder, ".corvane", "verify.json"), text);
  }
  return copy;
}

test.each([
  ["as it was pinned", PINNED, CHANGED, [["npm", "test"]]],
  ["changed by the agent, but not in the operator's folder", CHANGED, PINNED, [["npm", "test"]]],
  [
    "changed by the agent, while the operator's folder has other line ends",
    CHANGED,
    PINNED.replace("\r", ""),
    [["npm", "test"]],
  ],
  ["changed in both", CHANGED, CHANGED, []],
  ["missing", null, null, []],
])("the checks of a copy whose file is %s", async (_, inCopy, inRepository, checks) => {
  const copy = await makeCopy(inCopy, inRepository);
  const none = { present: false, sha256: null };
  const verifyConfig = { present: true, sha256: sha256(PINNED) };
  const pin = { verifyConfig, policyConfig: none };
  expect(await orderedCommands({ pin }, copy)).toEqual({ checks, install: null });
  // Only `reconnect` is compared, as `checks` differs by row. The text is split at spaces and gets
  // `git` in front.
  const apart = { pin: { ...pin, reconnects: ["rebase --onto main a1b2"] } };
  expect(await orderedCommands(apart, copy)).toMatchObject({
    reconnect: [["git", "rebase", "--onto", "main", "a1b2"]],
  });
  // A pin that records no file yields no checks, even in the rows where both folders have one.
  const unpinned = { pin: { verifyConfig: none, policyConfig: none } };
  expect(await orderedCommands(unpinned, copy)).toEqual({
    checks: [],
    install: null,
  });
});

// The copy's bytes differ from the pinned ones and the repository has another command, so only a
// comparison that ignores JSON layout can find `npm test`.
test("a formatter of the agent changes none of the checks", async () => {
  const copy = await makeCopy(JSON.stringify(JSON.parse(PINNED), null, 2), CHANGED);
  const { verifyConfig, policyConfig } = await readConfigHashes(async () => Buffer.from(PINNED));
  const pin = { verifyConfig: { ...verifyConfig }, policyConfig: { ...policyConfig } };
  expect(await orderedCommands({ pin }, copy)).toMatchObject({ checks: [["npm", "test"]] });
});

test("an agent's Python looks where the checks look, and its commands may say so", async () => {
  const checks = ["src", `src${path.delimiter}/opt/lib`].map((PYTHONPATH) => ({
    command: ["pytest"],
    env: { PYTHONPATH },
  }));
  const text = JSON.stringify({ checks });
  const copy = await makeCopy(text, null);
  const none = { present: false, sha256: null };
  const pin = { verifyConfig: { present: true, sha256: sha256(text) }, policyConfig: none };
  const { checks: allowed } = await orderedCommands({ pin }, copy);
  // Each check with variables gives two commands, the bare one and one with the variables in
  // front, so there are four here. The last two contain the platform's delimiter.
  expect(allowed.slice(0, 2)).toEqual([["pytest"], ["PYTHONPATH=src", "pytest"]]);
  const places = [path.join(copy, "src"), "/opt/lib"];
  // The checks name `src`, `src` and `/opt/lib`. Relative places are resolved against the copy,
  // and the duplicate is dropped.
  expect(await pythonPathOfChecks({ pin }, copy)).toBe(places.join(path.delimiter));
});

test("of the operator's new files, those in its brief are open, unless settings refuse anything", async () => {
  const copy = await makeCopy(null, null);
  const { top, write, commit } = makeTestRepository(path.join(copy, "../../shop"));
  // Keeps the settings of whoever runs the tests out of the result, and lets the loop below write
  // user settings into the copy.
  vi.stubEnv("CLAUDE_CONFIG_DIR", copy);
  onTestFinished(() => {
    vi.unstubAllEnvs();
  });
  // An older version, or somebody else, may have written the record.
  const others = [".env", "token.txt", "../shop/list (1).csv", "gone.csv"];
  const pin = { newFiles: ["list (1).csv", "ignored.csv", ...others] };
  const managed = path.join(copy, "managed");
  const openFiles = async () => (await orderedCommands({ pin }, copy, [managed])).files;
  // `gone.csv` is never written. Of the six names in the pin, only the first may come back.
  write({ "list (1).csv": "", "ignored.csv": "", ".env": "", "token.txt": "" });
  write({ ".gitignore": "ignored.csv" });
  const open = [path.join(top, "list (1).csv")];
  expect(await openFiles()).toEqual(open);
  // The copy still lacks it.
  commit({});
  expect(await openFiles()).toEqual(open);
  const settings = path.join(top, ".claude");
  await mkdir(settings);
  for (const file of [
    ...[`${copy}/settings`, `${copy}/remote-settings`],
    ...[`${settings}/settings`, `${settings}/settings.local`],
  ]) {
    // An `ask` rule closes the files even though `deny` is empty.
    await writeFile(`${file}.json`, '{"permissions":{"deny":[],"ask":["Read(./*.csv)"]}}');
    expect(await openFiles(), file).toEqual([]);
    // Overwriting the rule opens the file again, so the next round tests its own settings file
    // alone.
    await writeFile(`${file}.json`, '{"permissions":{"deny":[],"allow":["Read"]}}');
    expect(await openFiles(), file).toHaveLength(1);
  }
  // The mere existence of the managed place is enough. This comes last because nothing removes it
  // again.
  await mkdir(managed);
  expect(await openFiles()).toEqual([]);
});

test("nothing that the project brings may run, unless the operator has said that he trusts it", async () => {
  const copy = await makeCopy(PINNED, PINNED);
  vi.stubEnv("CLAUDE_CONFIG_DIR", copy);
  onTestFinished(() => {
    vi.unstubAllEnvs();
  });
  const pin = { verifyConfig: { present: true, sha256: sha256(PINNED) } };
  const dispatch = { pin: { ...pin, policyConfig: { present: false, sha256: null } } };
  await writeFile(path.join(copy, "package.json"), '{"devDependencies":{"a":"1"}}');
  await writeFile(path.join(copy, "package-lock.json"), "{}");
  const allowed = { checks: [["npm", "test"]], install: ["npm", "ci"] };
  expect(await orderedCommands(dispatch, copy)).toEqual(allowed);
  // An empty configuration suffices. The pin still matches, so the missing approval alone takes
  // away both checks and install.
  await writeFile(path.join(copy, ".mcp.json"), "{}");
  const none = { checks: [], install: null };
  expect(await orderedCommands(dispatch, copy)).toEqual(none);
});
