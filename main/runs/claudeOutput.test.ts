/*
 * Feeds printed JSON lines through the reader and compares what comes out: the full text for the
 * log, and the agent's own words apart from it. The helpers build events, cut the output into
 * pieces and join what the reader returns, so that the result must not depend on where a piece
 * ends. Several tests then hand the text, or lines written like it, to the check that decides from
 * a log whether a commit was refused. The wording of refusals and `fatal:` lines thus ties the
 * reader and that check together.
 */
import { expect, test } from "vitest";
import type { Printed } from "./agentOutput.js";
import { ClaudeOutput } from "./claudeOutput.js";
import { wasCommitRefused } from "./refusedCommit.js";

/**
 * `more` is spread last, so a caller can replace the null parent and turn the message into a
 * helper's report.
 */
const assistant = (content: object, more = {}) => ({
  type: "assistant",
  message: { role: "assistant", content: [content] },
  parent_tool_use_id: null,
  ...more,
});
const call = (id: string, name: string, input: object) =>
  assistant({ type: "tool_use", id, name, input });

/** What Claude Code prints for a run in which a command is refused. */
const EVENTS = [
  { type: "system", subtype: "init", cwd: "/copies/claude-TASK-0001", tools: ["Bash"] },
  {
    ...{ type: "system", subtype: "api_retry", attempt: 1, max_retries: 10 },
    ...{ error_status: 401, error: "authentication_failed" },
  },
  { type: "system", subtype: "api_retry", attempt: 2, max_retries: 10, error: "unknown" },
  assistant({ type: "thinking", thinking: "Hm." }),
  assistant({ type: "text", text: "I look first.\nThen I write." }),
  call("t1", "Read", { file_path: "/copies/claude-TASK-0001/src/a.ts", limit: 5 }),
  {
    type: "user",
    message: { content: [{ type: "tool_result", tool_use_id: "t1", content: "x" }] },
  },
  assistant({ type: "text", text: "A helper's report" }, { parent_tool_use_id: "t0" }),
  call("t2", "Bash", { command: "git commit -F - <<'END'\nMessage\nEND", description: "Commit" }),
  {
    ...{ type: "system", subtype: "permission_denied", tool_name: "Bash", tool_use_id: "t2" },
    message: "This command requires approval",
  },
  {
    type: "user",
    message: {
      content: [
        { type: "tool_result", tool_use_id: "t2", is_error: true, content: "It requires approval" },
      ],
    },
  },
  { type: "a_new_kind", text: "unknown" },
  assistant({ type: "text", text: "Done." }),
  {
    ...{ type: "result", subtype: "success", result: "Done." },
    usage: {
      ...{ input_tokens: 700, cache_creation_input_tokens: 350, cache_read_input_tokens: 7000 },
      output_tokens: 140,
    },
  },
];

/**
 * The notice with the error "unknown" gives no reason, and the path of the read file loses the
 * folder that the init event named. The helper's report is left out, and "Done." appears once
 * because the result only repeats a message. The tokens are 700 + 350 + 140 = 1190; the 7000 read
 * from the cache don't count.
 */
const TEXT = `The model gave no answer: authentication failed 401. Try 1 of 10 follows.
The model gave no answer. Try 2 of 10 follows.
I look first.
Then I write.
> Read src/a.ts
> git commit -F - <<'END' Message END
Refused: git commit -F - <<'END' Message END
  This command requires approval
Done.
tokens used
1190
`;

function read(output: string, length: number) {
  const reader = new ClaudeOutput();
  const parts: Printed[] = [];
  for (let at = 0; at < output.length; at += length) {
    parts.push(reader.push(output.slice(at, at + length)));
  }
  // Only the end releases an event without a line end, and the token count of a run that never got
  // a result.
  parts.push(reader.end());
  const all = (member: "text" | "words") => parts.map((part) => part[member]).join("");
  return { text: all("text"), words: all("words") };
}

// With length 1 an event has to be put together from single characters; with a million the whole
// output arrives in one piece.
test.each([1, 1000, 1_000_000])("events become text, in pieces of %i characters", (length) => {
  const output = EVENTS.map((event) => `${JSON.stringify(event)}\n`).join("");
  // Calls, refusals, notices and token counts are shown but are not the agent's words.
  const words = "I look first.\nThen I write.\nDone.\n";
  expect(read(output, length)).toEqual({ text: TEXT, words });
});

test("each message is shown as soon as its line is complete", () => {
  const reader = new ClaudeOutput();
  const line = JSON.stringify(assistant({ type: "text", text: "One" }));
  // A line that starts with a brace may be an event, so nothing of it can be shown before its line
  // end.
  expect(reader.push(line).text).toBe("");
  expect(reader.push("\n").text).toBe("One\n");
});

// A line is held back only if it starts with a brace, and comes out unchanged if it doesn't parse
// or has no `type` that is a string. In the last case the brace comes mid-line; in pieces of one
// character, the reader must remember that the line has already begun.
test.each([
  ["a warning\n", "a warning\n"],
  ["no line end", "no line end"],
  ["{ not JSON\n", "{ not JSON\n"],
  ['{"type":"assistant"', '{"type":"assistant"'],
  ['{"an":"object"}\n[1]\n', '{"an":"object"}\n[1]\n'],
  ['a {"type":"user"}\n', 'a {"type":"user"}\n'],
])("what is no event is passed on as it is: %s", (output, text) => {
  for (const length of [1, 1000]) expect(read(output, length)).toEqual({ text, words: text });
});

test.each([{ errors: ["Too many turns"] }, { result: "Too many turns" }])(
  "the error with which Claude Code gives up is shown like that of Codex: %j",
  (reason) => {
    // The result has no line end, so it is read only at the end. It closes the count, which is why
    // the tokens, 0 without any usage, are reported once and not twice.
    const result = JSON.stringify({ type: "result", is_error: true, ...reason });
    const text = "ERROR: Too many turns\ntokens used\n0\n";
    expect(read(result, 1000)).toEqual({ text, words: "" });
  },
);

/** What is shown of a command and its answer. */
const answerTo = (command: string, content: unknown) => {
  const result = { type: "tool_result", tool_use_id: "t1", content, is_error: true };
  const events = [
    call("t1", "Bash", { command }),
    { type: "user", message: { content: [result] } },
  ];
  return read(events.map((event) => `${JSON.stringify(event)}\n`).join(""), 1000);
};

test("git's reason for not committing is shown, however Claude Code passes it on", () => {
  const printed = "Exit code 128\nerror: gpg failed to sign\nfatal: failed to write commit object";
  const text = "> git commit -m x\nfatal: failed to write commit object\n";
  // The content of a result can be a plain string or a list of text blocks, and both must give the
  // same text.
  for (const content of [printed, [{ type: "text", text: printed }]]) {
    expect(answerTo("git commit -m x", content)).toEqual({ text, words: "" });
  }
  expect(wasCommitRefused(text)).toBe(true);
  // The same output under a command that doesn't call git shows nothing, since a printed file may
  // well contain such lines.
  expect(answerTo("cat build.log", printed).text).toBe("> cat build.log\n");
});

// A failed call counts as a hook's refusal only if the command commits after nothing but `cd` or
// git calls, and the answer has no line showing that git finished. After `npm test &&` the failure
// may be that of the tests; `[main 1a2b3c4]` shows that the commit was made before the tests
// failed.
test.each<[command: string, answer: string, isRefused: boolean]>([
  ["git add . && git commit -m 'Sort; done'", "✖ subject may not be\n  empty", true],
  ["cd /shop; git commit -m x", "husky - pre-commit script failed (code 1)", true],
  ["git commit -m x", "On branch main\nnothing to commit, working tree clean", false],
  ["git commit -m x && npm test", "[main 1a2b3c4] x\n 1 file changed\n1 test failed", false],
  ["npm test && git commit -m x", "1 test failed", false],
  ["git log --grep commit | grep x", "", false],
])("a hook's refusal is shown with its words: %s", (command, answer, isRefused) => {
  const { text } = answerTo(command, `Exit code 1\n${answer}`);
  // The reason is put on one line and loses its exit code, so the line break in "may not be\n
  // empty" becomes a single space.
  const words = answer.replace(/\s+/g, " ");
  const refusal = isRefused ? `Refused: ${command}\n  ${words}\n` : "";
  expect(text).toBe(`> ${command}\n${refusal}`);
  expect(wasCommitRefused(text)).toBe(isRefused);
});

// No notice tells of this refusal. It is recognized by the prefix of the hook error, which is cut
// off before the reason is shown.
test("a command that the guard refused is shown as refused", () => {
  const answer = "PreToolUse:Bash hook error: Ostrand's guard refuses this: reading a secret file";
  expect(answerTo("cat .env", answer).text).toBe(
    "> cat .env\nRefused: cat .env\n  Ostrand's guard refuses this: reading a secret file\n",
  );
});

// The cache reads of 5000 are there to show that they are left out, and the empty `small` model
// adds 0 to the totals.
test("a stopped run, later turns and helpers count as used", () => {
  const message = (id: string, tokens: number) => {
    const usage = { input_tokens: tokens, cache_read_input_tokens: 5000, output_tokens: 1 };
    return { type: "assistant", message: { id, usage, content: [{ type: "text", text: id }] } };
  };
  const result = (turn: number, total: number) => ({
    ...{ type: "result", result: "one", usage: { input_tokens: turn } },
    modelUsage: { large: { inputTokens: total, cacheReadInputTokens: 5000 }, small: {} },
  });
  const textOf = (...events: object[]) =>
    read(events.map((e) => JSON.stringify(e)).join("\n"), 99).text;
  const stopped = [message("one", 100), message("one", 100), message("two", 200)];
  // The second message "one" repeats its id, so its text is shown again but its usage isn't added:
  // 101 + 201 = 302. Without a result, the sum is reported at the end.
  expect(textOf(...stopped)).toBe("one\none\ntwo\ntokens used\n302\n");
  // A result's `modelUsage` covers the run so far and goes before the `usage` of its turn. After
  // the first result the count is 500, message "two" makes it 551, and the second result raises it
  // to 700.
  expect(textOf(message("one", 100), result(100, 500), message("two", 50), result(50, 700))).toBe(
    "one\ntokens used\n500\ntwo\ntokens used\n700\n",
  );
});

// There are three answers: true for a refused commit, false if a later one went through, and
// undefined if the output shows no attempt to commit.
test("the last commit in the output decides whether the agent may commit", () => {
  const refused = "Refused: git commit -m x\n  This command requires approval\n";
  const locked = "fatal: Unable to create '/a/.git/index.lock': Read-only file system\n";
  // The refused command is a push; the word "commit" in its reason must not count.
  expect(wasCommitRefused("> npm test\nRefused: git push\n  commit first\n")).toBeUndefined();
  expect(wasCommitRefused("I may not git commit.\n")).toBeUndefined();
  expect(wasCommitRefused(`> git add . && git commit -m x\n${refused}> npm test\n`)).toBe(true);
  expect(wasCommitRefused(`${refused}> git commit -m x\nDone.\n`)).toBe(false);
  expect(wasCommitRefused(locked)).toBe(true);
  // Git locks more than its index, so a lock on another file of the repository counts as well.
  expect(wasCommitRefused(locked.replace("index", "refs/stash"))).toBe(true);
  const unsigned = "error: gpg failed to sign the data\nfatal: failed to write commit object\n";
  expect(wasCommitRefused(unsigned)).toBe(true);
  const unnamed = "fatal: unable to auto-detect email address (got 'ana@vm.(none)')\n";
  expect(wasCommitRefused(`> git commit -m x\n${unnamed}`)).toBe(true);

  // Codex prints the result below the command, so refusal or success has to be read from the block
  // that belongs to the commit.
  const codex = (command: string, result: string) =>
    `exec\n/bin/bash -lc '${command}' in /a\n ${result} in 52ms:\nnothing to commit\n\n`;
  // The commit message holds a blank line, so a blank line alone doesn't mark the end of a
  // command.
  const [hooked, other] = [
    codex('git commit -m "a\n\nb"', "exited 1"),
    codex("git log", "exited 1"),
  ];
  expect(wasCommitRefused(hooked + other)).toBe(true);
  // The later commit succeeded and outweighs the first; the failed `git log` after it changes
  // nothing.
  expect(wasCommitRefused(hooked + codex("git commit -m x", "succeeded") + other)).toBe(false);
  expect(wasCommitRefused(codex("git status", "succeeded") + other)).toBeUndefined();
  expect(wasCommitRefused(codex("git log --oneline | grep commit", "exited 1"))).toBeUndefined();
});
