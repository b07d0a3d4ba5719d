/**
 * Agents write these texts. Processing twice as much text may take little more than twice the time.
 */
import { benchLimit, medianMs } from "../../tools/benchLimits.js";
import { testPacket } from "../board/testing/packets.js";
import { detectFileConflicts } from "../drift/fileConflicts.js";
import { detectDecisionDrift } from "../drift/textCheck/decisionDrift.js";
import { sanitizeLogTail } from "../lib/cleanOutput.js";
import { classifyTransmission } from "../task/state/classifyTransmission.js";

const MOST = 2.5;
/** Large enough for the garbage collector to affect both sizes equally. */
const SIZE = 512 * 1024;

async function growth(act: (size: number) => unknown, size: number): Promise<number> {
  const [twice = 0, once = 1] = await medianMs(
    async () => act(2 * size),
    async () => act(size),
  );
  return twice / once;
}

const SENTENCE = "The token for the shop is read from docs/notes.md, P1: and nothing else. ";
const TEXTS = {
  prose: (size: number) => `${SENTENCE.repeat(10)}\n`.repeat(size / (10 * SENTENCE.length)),
  "one endless line": (size: number) => "api_token-eyJhbGci=a_P1:".repeat(size / 24),
};

const decisions = Array.from({ length: 20 }, (_, index) => ({
  id: `d-${index}`,
  decisionText: `Keep the prices of shop ${index} as whole cents`,
  alternatives: [`store the prices of shop ${index} as floating numbers`],
  decidedAt: "2026-03-02T10:00:00Z",
  origin: "authored" as const,
}));

const ACTS: Readonly<Record<string, (text: string) => unknown>> = {
  redaction: (text) => sanitizeLogTail(text),
  "the drift check": (returnBody) => detectDecisionDrift({ returnBody, canon: { decisions } }),
  "the classifier": (body) =>
    classifyTransmission({ id: "t-1", author: "codex", body, createdAt: "" }),
};

for (const [name, act] of Object.entries(ACTS)) {
  for (const [kind, textOf] of Object.entries(TEXTS)) {
    const texts = new Map([SIZE, 2 * SIZE].map((size) => [size, textOf(size)]));
    benchLimit(`${name}: twice the text, ${kind}`, MOST, () =>
      growth((size) => act(texts.get(size) ?? ""), SIZE),
    );
  }
}

/** Each return shares a file with three others. */
const RETURNS = 16_000;
const returns = Array.from({ length: RETURNS }, (_, index) =>
  testPacket(`TASK-${index}`, "RETURNED", {
    agent: "codex",
    state: "RETURNED",
    files_changed: `src/part${index >> 2}.ts, src/own${index}.ts`,
    workspace: `/work/copy-${index}`,
    at: "2026-03-02T10:00:00Z",
  }),
);
// The garbage collector works more for many returns. Comparing each with each would take 64 times
// as long.
benchLimit("file conflicts: 8 times the returns", 24, async () => {
  const [manyMs = 0, fewMs = 1] = await medianMs(
    async () => detectFileConflicts(returns.slice()),
    async () => detectFileConflicts(returns.slice(0, RETURNS / 8)),
  );
  return manyMs / fewMs;
});
