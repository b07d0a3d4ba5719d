import { createHmac } from "node:crypto";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { AccountService } from "../main/account/testing/accountService.js";
import { playHosted } from "../main/hosted/testing/hostedService.js";
import { playRoadmaps } from "../main/hosted/testing/roadmapService.js";
import { serveLocally } from "../main/platform/testing/localServer.js";
import { repositoryAt } from "../main/repository/testing/testRepository.js";
import { findInFiles, signIn, useService } from "./hostedService.js";
import { openKeyring } from "./keyring.js";
import type { RunningApp } from "./machine.js";
import { dispatchToCodex, openWorkshop } from "./workshop.js";

const PROVIDER_KEY = "the-operators-own-provider-key";
const SIGNING_SECRET = "the-receivers-signing-secret";
const COMMITTED_KEY = `sk-ant-${"a1".repeat(20)}`;

/** A server that accepts only signed requests. */
async function openReceiver() {
  const bodies: string[] = [];
  const server = await serveLocally(async (request, response) => {
    let body = "";
    for await (const chunk of request) body += chunk;
    const mac = createHmac("sha256", SIGNING_SECRET);
    mac.update(`${request.headers["x-ostrand-timestamp"]}.${body}`);
    const isSigned = request.headers["x-ostrand-signature"] === `v1=${mac.digest("hex")}`;
    if (isSigned) bodies.push(body);
    response.writeHead(isSigned ? 204 : 403).end();
  });
  onTestFinished(server.close);
  const { origin: url } = server;
  return {
    bodies,
    config: { id: url, url, signingSecret: SIGNING_SECRET, enabled: true, events: [] },
  };
}

/**
 * Answers each call with a redirect to another server. Returns a function that says how often that
 * server was called.
 */
async function redirectEverything(service: AccountService): Promise<() => number> {
  let heard = 0;
  const other = await serveLocally((_request, response) => {
    heard += 1;
    response.end("{}");
  });
  onTestFinished(other.close);
  const answer = () => ({ status: 307, headers: { location: other.origin } });
  service.hosted = answer;
  service.outside = answer;
  return () => heard;
}

async function askModels(app: RunningApp, board: string) {
  const audit = {
    boardFolderPath: board,
    project: { id: "p-1", title: "Shop", thread: ["what we said"] },
    taskId: "TASK-0001",
    missionId: "mission-1",
    transmissionId: "t-1",
    targetAgent: "claude",
    targetResponse: "Sorted.",
    sourceResponseId: "r-1",
    auditorAgent: "codex",
  };
  const compare = {
    primaryVendor: "openai",
    decisions: [{ summary: "Use SQLite." }],
    agentReturn: "Moved to Postgres.",
  };
  return [
    await app.ask("fleetGenerate", { idea: "A shop for tea" }),
    await app.ask("fleetGenerate", { idea: "A shop for tea", apiMode: "byo" }),
    await app.ask("driftCompare", compare),
    await app.ask("fleetReview", { missionId: "m", prompt: "Look." }),
    await app.ask("auditRunNow", audit),
  ] as const;
}

test("sends one call for each request to a service, with only the necessary data", async () => {
  const { machine, board, repository } = await openWorkshop(["true"]);
  onTestFinished(machine.close);
  const service = await useService(machine);
  const hosted = playHosted(service);
  playRoadmaps(hosted);
  machine.environment.CORVANE_OUTSIDE_BASE = service.origin;
  await openKeyring(machine);
  const app = await machine.start();
  await signIn(machine, app, service);
  await app.ask("operatorSetProviderKey", "anthropic", PROVIDER_KEY);
  const { taskId, workspace } = await dispatchToCodex(app, board, repository);

  // The agent commits files that should never be committed.
  const copy = repositoryAt(workspace ?? "");
  copy.commit({
    ".env": "SHOP=our place\n",
    "shop.ts": `const key = "${COMMITTED_KEY}";\n`,
    "deploy.pem": "-----BEGIN PRIVATE KEY-----\nsecretlines\n-----END PRIVATE KEY-----\n",
    "list.txt": "sorted\n",
  });
  const reconciled = await app.ask("reconcileLane", {
    boardFolderPath: board,
    taskId: taskId ?? "",
    agentId: "codex",
    workspacePath: workspace ?? "",
    narrative: "I sorted the whole list.",
  });
  expect(reconciled).toMatchObject({ ok: true, response: { claimsSent: 1 } });
  const evidence = String(service.requests.at(-1)?.body.evidence);
  expect(evidence).toContain("+sorted");
  expect(evidence).toContain("[REDACTED anthropic_api_key]");
  expect(evidence).toContain("deploy.pem");
  expect(evidence).not.toMatch(/our place|secretlines|sk-ant/);

  const [first, second] = [await openReceiver(), await openReceiver()];
  const settings = join(machine.home, ".config", "Ostrand");
  const receivers = JSON.stringify([first.config, second.config]);
  await writeFile(join(settings, "automationWebhooks.json"), receivers);
  await app.ask("auditSetEnabled", true);
  const contradiction = { claim: "Postgres", agent_side: "Postgres", referee_side: "SQLite" };
  hosted.answers.set("/v1/corvane/drift-compare", {
    checked: true,
    referee_vendor: "google",
    referee_model: "g",
    contradictions: [contradiction],
  });
  const finding = {
    severity: "high",
    confidence: 0.9,
    category: "logic",
    summary: "It isn't sorted.",
    rationale: "The first line is last.",
  };
  const audited = { auditor: "codex", target: "claude", findings: [finding], overall: "escalate" };
  hosted.answers.set("/v1/tavrin/synthesize", { body: JSON.stringify(audited) });
  hosted.paid.length = 0;
  const answers = await askModels(app, board);
  const [planned, ownPlanned, compared, reviewed, audit] = answers;
  expect(planned).toMatchObject({ ok: true, response: { ideaSummary: "A shop" } });
  expect(ownPlanned).toMatchObject({ ok: true, response: { routingReceipt: { id: "receipt" } } });
  expect(compared).toMatchObject({ ok: true, contradictions: [contradiction] });
  expect(reviewed).toMatchObject({ ok: true });
  expect(audit.deliveries.map(({ status }) => status)).toEqual(Array(6).fill("success"));
  expect(hosted.paid).toHaveLength(5);
  const { disputes } = await app.ask("readAuthoritySnapshot", board);
  expect(disputes).toMatchObject([{ filedBy: "auto-audit:codex" }]);
  expect([...first.bodies, ...second.bodies].join()).not.toContain("what we said");
  await expect(askModels(app, machine.home)).rejects.toThrow();
  expect(hosted.paid.filter((path) => path === "/v1/tavrin/synthesize")).toHaveLength(1);

  const heard = await redirectEverything(service);
  const refused = await askModels(app, board);
  expect(refused.slice(0, 4).every((answer) => "ok" in answer && !answer.ok)).toBe(true);
  expect(refused[4].result.kind).toBe("failed");
  expect(heard()).toBe(0);

  await app.quit();
  const secrets = [...service.tokens, PROVIDER_KEY, SIGNING_SECRET];
  expect(await findInFiles(board, secrets)).toEqual([]);
  const shown = app.output() + JSON.stringify([reconciled, answers, refused]);
  expect(secrets.filter((secret) => shown.includes(secret))).toEqual([]);
});
