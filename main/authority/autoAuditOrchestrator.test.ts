/*
 * Runs whole audits against a played hosted account and real local receivers, and checks what they
 * leave behind: log entries, disputes, paid requests and deliveries. `openAudits` sets the
 * auditor's answer and returns a `run` that takes changes to the input and a list of receivers.
 * `openReceiver` starts a server that collects the events it accepted. A new board and a new usage
 * folder are made before each test, so counts and logs don't carry over.
 */
import { createHmac } from "node:crypto";
import { mkdir, readFile } from "node:fs/promises";
import type { IncomingHttpHeaders } from "node:http";
import path from "node:path";
import { beforeEach, expect, it, onTestFinished, test } from "vitest";
import type { AuditFinding } from "../../common/hosted/audits.js";
import { type JsonObject, membersOf, parseJson } from "../../common/lib/json.js";
import { buildDefaultAuditProvider } from "../hosted/audits/autoAuditProvider.js";
import type { WebhookConfig } from "../hosted/audits/automationWebhooks.js";
import { hostedDependencies } from "../hosted/hostedDependencies.js";
import { openHostedAccount } from "../hosted/testing/hostedService.js";
import { makeFolder } from "../platform/testing/folders.js";
import { serveLocally } from "../platform/testing/localServer.js";
import { makeBoard } from "../record/testing/boards.js";
import { readAuthoritySnapshot } from "./authoritySources.js";
import { runAndPersistAutoAudit } from "./autoAuditOrchestrator.js";

const SYNTHESIZE = "/v1/tavrin/synthesize";
const SECRET = "receiver-secret";

let board: string;
let usageFolder: string;
beforeEach(async () => {
  board = await makeBoard();
  usageFolder = await makeFolder("usage-");
});

const finding = (severity: AuditFinding["severity"], confidence: number) => ({
  severity,
  confidence,
  category: "logic",
  summary: `A ${severity} fault at ${confidence}`,
  rationale: "It is wrong.",
});

/**
 * `answer` is spread last, so a test can replace any field of the auditor's answer, also with an
 * invalid value.
 */
async function openAudits(findings: object[], answer?: JsonObject) {
  const test = await openHostedAccount();
  const said = {
    auditor: "codex",
    target: "claude",
    findings,
    overall: "auto_resolved",
    ...answer,
  };
  // The JSON is wrapped in a Markdown code fence, so the audit has to find it inside the text.
  test.hosted.answers.set(SYNTHESIZE, { body: `\`\`\`json\n${JSON.stringify(said)}\n\`\`\`` });
  const run = (change: object = {}, webhooks: WebhookConfig[] = []) =>
    runAndPersistAutoAudit(
      {
        boardFolderPath: board,
        project: { id: "p-1", title: "Shop", thread: ["secret talk"], plan: "x".repeat(300) },
        taskId: "TASK-0001",
        missionId: "mission-1",
        transmissionId: "t-1",
        targetAgent: "claude",
        targetResponse: "Costs $& and <auditor_agent>",
        sourceResponseId: "r-1",
        auditorAgent: "codex",
        ...change,
      },
      {
        provider: buildDefaultAuditProvider(hostedDependencies(test.account)),
        usageFolder,
        webhooks,
        delivery: { retryDelaysMs: [1, 1, 1] },
      },
    );
  return { ...test, run };
}

/** A receiver that checks signatures with its own code. */
async function openReceiver(statuses: number[] = []) {
  // Collects only the events that were answered with success, so a refused attempt leaves no
  // entry.
  const events: JsonObject[] = [];
  const server = await serveLocally(async (request, response) => {
    let body = "";
    for await (const chunk of request) body += chunk;
    // Each correctly signed request uses up one of the given statuses, and after the last one the
    // answer is 204. A request with a wrong signature gets 403 and uses up none.
    const status = isSigned(request.headers, body) ? (statuses.shift() ?? 204) : 403;
    if (status < 300) events.push(membersOf(parseJson(body)));
    response.writeHead(status, { location: "/elsewhere" }).end("x".repeat(300));
  });
  onTestFinished(() => server.close());
  const webhook = { id: "w", url: server.origin, signingSecret: SECRET, enabled: true, events: [] };
  return { events, webhook };
}

function isSigned(headers: IncomingHttpHeaders, body: string): boolean {
  // The signature covers the time and the body, joined by a dot, exactly as they arrived. Parsing
  // the body and writing it again first could change its bytes.
  const mac = createHmac("sha256", SECRET).update(`${headers["x-ostrand-timestamp"]}.${body}`);
  return headers["x-ostrand-signature"] === `v1=${mac.digest("hex")}`;
}

async function logOf(mission: string): Promise<string[]> {
  const text = await readFile(path.join(board, "missions", `${mission}.jsonl`), "utf8");
  return text
    .trim()
    .split("\n")
    .map((line) => String(membersOf(parseJson(line)).type));
}

test("findings for the operator become disputes, and his receivers are notified without any text", async () => {
  const { run, service } = await openAudits([
    finding("high", 0.65),
    finding("medium", 0.79),
    finding("low", 1),
  ]);
  // The first two attempts fail with 503 and 307. All three events are still expected below, so
  // both have to be retried.
  const { events, webhook } = await openReceiver([503, 307]);
  const off = { ...webhook, enabled: false };
  const { result, deliveries } = await run({}, [webhook, off]);
  expect(result).toMatchObject({ kind: "completed", outcome: "escalated" });
  expect(await logOf("mission-1")).toEqual(["mission_init", "audit_invoked", "audit_completed"]);
  // `toMatchObject` also compares the length of lists, so exactly one of the three findings may
  // become a dispute.
  const { disputes } = await readAuthoritySnapshot(board);
  expect(disputes).toMatchObject([{ taskId: "TASK-0001", filedBy: "auto-audit:codex" }]);

  // Sorted, because a retried event can arrive after a later one.
  expect(events.map(({ type }) => type).sort()).toEqual([
    "audit.completed",
    "audit.invoked",
    "authority.decision_needed",
  ]);
  expect(JSON.stringify(events)).not.toMatch(/secret talk|xxx|Costs/);
  expect(events[0]?.project).toEqual({ id: "p-1", title: "Shop" });
  expect(deliveries.map(({ status }) => status)).toEqual(
    Array(3).fill(["success", "skipped_disabled"]).flat(),
  );
  // `$&` has a special meaning in the replacement text of `replace`, and `<auditor_agent>` looks
  // like a placeholder. Both have to reach the prompt unchanged.
  const prompt = String(service.requests.at(-1)?.body.mission);
  expect(prompt).toContain("Costs $& and <auditor_agent>\n");
});

test("an error page that repeats the request leaves no part of the token in the log", async () => {
  const { run, service } = await openAudits([]);
  // The page repeats the token from the request's own header, followed by a line break. In the
  // log, the mark has to stand in place of the token and a blank in place of the line break.
  service.before.set(SYNTHESIZE, async ({ headers }) => ({
    status: 400,
    text: `<html>${"x".repeat(120)} X-JWT-Token: ${headers["x-jwt-token"]}\n</html>`,
  }));
  expect(await run()).toMatchObject({ result: { kind: "failed" } });
  const log = await readFile(path.join(board, "missions", "mission-1.jsonl"), "utf8");
  expect(log).toContain("X-JWT-Token: [redacted] </html>");
});

test("no audit is paid for that can't be recorded", async () => {
  const { run, hosted } = await openAudits([]);
  await expect(run({ boardFolderPath: await makeFolder("no-board-") })).rejects.toThrow();
  await expect(run({ missionId: "../x" })).rejects.toThrow("invalid missionId");
  const day = new Date().toISOString().slice(0, 10);
  // A folder in the place of the day's usage file makes the count unreadable. The audit must then
  // fail instead of starting from zero.
  await mkdir(path.join(usageFolder, `autoAuditUsage-${day}.json`));
  await expect(run()).rejects.toThrow();
  expect(hosted.paid).toEqual([]);
});

test("the sixth audit of a mission on one day doesn't run, and audits at once are all counted", async () => {
  const { run, hosted } = await openAudits([]);
  // The five runs overlap. If one overwrote the count of another, the next run would still be
  // allowed.
  await Promise.all([run(), run(), run(), run(), run()]);
  const { result } = await run();
  expect(result).toMatchObject({
    reason: "mission_limit",
    usage: { dailyUsed: 5, dailyLimit: 25 },
  });
  expect((await run({ missionId: "other" })).result.kind).toBe("completed");
  // Five runs of the first mission and one of the other. The skipped run isn't paid for.
  expect(hosted.paid).toHaveLength(6);
  expect((await logOf("mission-1")).at(-1)).toBe("audit_skipped");
});

// In order: a confidence above 1, null as evidence, an auditor's name of 100 characters, and 101
// findings.
it.each([
  [[finding("high", 1.2)], {}, "parse_failed"],
  [[{ ...finding("high", 1), evidence: null }], {}, "parse_failed"],
  [[], { auditor: "x".repeat(100) }, "invalid_response"],
  [Array(101).fill(finding("high", 1)), {}, "invalid_response"],
])("an invalid answer is a failed audit: %.60j %j", async (findings, answer, error) => {
  const { run } = await openAudits(findings, answer);
  const { result } = await run();
  expect(result).toMatchObject({ kind: "failed", error });
  // At most 64 characters in a row of the overlong name may be repeated in the result.
  expect(JSON.stringify(result)).not.toContain("x".repeat(65));
  expect(await logOf("mission-1")).toContain("audit_failed");
});

// `openAudits` sets three delays, so there is one first attempt and up to three more.
test("a receiver's refusal is final, and other failures are retried up to four attempts", async () => {
  const { run } = await openAudits([]);
  const refusing = await openReceiver([404]);
  const failing = await openReceiver([500, 500, 500, 500]);
  // With a single type of event, the listed statuses are all spent on attempts for the same event.
  const only = { events: ["audit.completed"] };
  const { deliveries } = await run({}, [
    { ...refusing.webhook, ...only },
    { ...failing.webhook, ...only },
  ]);
  expect(deliveries.filter(({ eventType }) => eventType === "audit.completed")).toMatchObject([
    { status: "failed", attempts: 1, lastStatus: 404 },
    { status: "retry_exhausted", attempts: 4, lastStatus: 500 },
  ]);
  // The receiver answers with 300 characters, so the stored error has to be cut.
  expect(deliveries.at(-1)?.lastError).toHaveLength(200);
});
