/*
 * Turns small verify files into checks, or into refusals with a certain message. A fresh temporary
 * folder is made before each test, and `load` writes its input there as `.corvane/verify.json` and
 * hands the folder to the real loader. Values that are kept, defaulted or clamped come first, then
 * refusals. The last group separates commands that would lose words from those that only look so.
 */
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { loadVerifyConfig } from "./verifyConfig.js";

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), "verify-config-"));
  await mkdir(path.join(folder, ".corvane"));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

/**
 * Takes a Buffer as well, so that a test can choose the exact bytes; a string would be written as
 * UTF-8.
 */
const load = async (text: string | Buffer) => {
  await writeFile(path.join(folder, ".corvane", "verify.json"), text);
  return await loadVerifyConfig(folder);
};

it("reads the checks in order, whatever the version", async () => {
  const checks = [
    { command: [" npm "], name: 7, timeout_s: 2.5 },
    { command: ["npm test"], name: " ", env: {}, timeout_s: "300", more: 1 },
    { command: ["a"], timeout_s: 900, env: null, args: [], path: null, workingDir: "." },
    { command: ["a"], timeout_s: -5, env: { A: "1" } },
  ];
  // 2.5 s gives 2500 ms, 900 s is cut to 600,000 and -5 s is raised to 1000, while the text "300"
  // isn't a number and gets the default. A name that isn't a string gives way to the position
  // counted from 1, but a blank one stays.
  expect(await load(JSON.stringify({ version: "x", checks }))).toEqual([
    { name: "check-1", command: [" npm "], timeoutMs: 2500, env: null },
    { name: " ", command: ["npm test"], timeoutMs: 300_000, env: {} },
    { name: "check-3", command: ["a"], timeoutMs: 600_000, env: null },
    { name: "check-4", command: ["a"], timeoutMs: 1000, env: { A: "1" } },
  ]);
  // Written by hand, because `JSON.stringify` would turn Infinity into null. Parsing 1e999 gives
  // Infinity, which gets the default and not the maximum.
  const endless = '{"checks":[{"command":["a"],"timeout_s":1e999}]}';
  expect((await load(endless))[0]?.timeoutMs).toBe(300_000);
});

it.each<BufferEncoding>(["utf8", "utf16le"])(
  "reads the checks that an editor on Windows saved with a mark, as %s",
  async (encoding) => {
    // The “é” has different bytes in the two encodings, so a wrong guess would show in the name.
    const text = '\ufeff{"checks":[{"name":"é","command":["a"]}]}';
    expect(await load(Buffer.from(text, encoding))).toMatchObject([{ name: "é" }]);
  },
);

it.each([
  ["{", "unreadable verify config"],
  ["null", "must contain a non-empty 'checks' array."],
  ['{"checks":[]}', "must contain a non-empty 'checks' array."],
  ['{"checks":[3]}', "checks[0] must be an object"],
  [
    '{"checks":[{"command":["a"]},{"command":"npm test"}]}',
    "checks[1].command must be a non-empty",
  ],
  ['{"checks":[{"command":["a"," "]}]}', "checks[0].command must be a non-empty"],
  ['{"checks":[[]]}', "checks[0].command must be a non-empty"],
  ['{"checks":[{"command":["a"],"env":{"A":1}}]}', "checks[0].env must be a string->string map"],
  ['{"checks":[{"command":["a"],"workingDirectory":"b"}]}', "checks[0] has “workingDirectory”"],
  // Without it, ESLint can pass and look at nothing.
  ['{"checks":[{"command":["eslint"],"args":"."}]}', "checks[0] has “args”"],
])("refuses %s", async (text, message) => {
  // A string given to `toThrow` has to occur somewhere in the message, so the rows hold only the
  // part that tells the refusals apart.
  await expect(load(text)).rejects.toThrow(message);
});

it("says how to define verification when there is no file", async () => {
  await expect(loadVerifyConfig(folder)).rejects.toThrow(
    `no verification config at ${path.join(folder, ".corvane", "verify.json")}. The operator defines`,
  );
});

describe("a command in a check", () => {
  const read = async (command: string[]) => {
    const [read] = await load(JSON.stringify({ checks: [{ command, cache: "b" }] }));
    return read?.command;
  };

  // Without a shell, `&&` and `;` are plain arguments of the first program. Behind `sh -c`, only
  // one word is the script: with `cargo` and `test`, the shell runs a bare `cargo`.
  it.each([
    [["npm", "ci", "&&", "npm", "test"]],
    [["npm", "ci", "&& npm test"]],
    [["make", ";", "make", "test"]],
    [["cd", "backend"]],
    [["sh", "-c", "cargo", "test"]],
    [["bash", "-ce", "make", "test"]],
    [["env", "CI=1", "/bin/bash", "-l", "-c", "npm ci", "npm test"]],
    [["timeout", "60", "bash", "-eo", "pipefail", "-c", "PATH=$PATH:bin", "make", "test"]],
  ])("is refused where it would pass without its tests: %j", async (command) => {
    await expect(read(command)).rejects.toThrow(
      "checks[0].command would run only in part. Put each word of a command into quotes of its own",
    );
  });

  // Here no word gets lost: the script is one word, it reads the others through `$@`, `-c` belongs
  // to `test.sh`, or the program handles such words itself.
  it.each([
    [["sh", "-c", "cd backend && make test"]],
    [["bash", "-eo", "pipefail", "-c", "make test | tee log"]],
    [["sh", "-c", 'exec "$@"', "sh", "npm", "test"]],
    [["bash", "test.sh", "-c", "debug", "all"]],
    [["make", "SHELL=/bin/bash", "-C", "backend", "test"]],
    [["find", ".", "-exec", "sh", "-c", "node --check {}", ";", "-exec", "wc", "{}", ";"]],
    [["sbt", ";clean;test"]],
    [["cmd", "/c", "npm", "ci", "&&", "npm", "test"]],
  ])("is taken as it is: %j", async (command) => {
    expect(await read(command)).toEqual(command);
  });
});
