/*
 * Exports the history of a project, once from the app's own records and once from the hosted
 * service. Both tests record events with `sayTwoThings` and export them with `exported`, and the
 * project `p-1` links the two steps. Secrets go in with the texts, and the first test unpacks the
 * files with ordinary tools to search them for what should have been redacted.
 */
import { execFileSync } from "node:child_process";
import { mkdir, mkdtemp, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { playLedger } from "../main/authority/testing/ledgerService.js";
import { makeSealedPack } from "../main/authority/testing/sealedPack.js";
import { findInFiles, signIn, useService } from "./hostedService.js";
import { openKeyring } from "./keyring.js";
import { type RunningApp, sharedMachine } from "./machine.js";
import { createTask, openWorkshop } from "./workshop.js";

const AT = "2026-05-01T10:00:00.000Z";
/**
 * A password, and a text in the form of an AWS access key ID: `AKIA` and 8 × 2 = 16 more
 * characters. The export marks the two in different ways.
 */
const SECRETS = ["correct-horse", `AKIA${"A1".repeat(8)}`];
const WITH_SECRETS = `password=${SECRETS.join(" and ")}`;
/**
 * Goes along with both events, yet the exported history may hold only one `mission_init`.
 */
const init = {
  type: "mission_init",
  missionId: "m1",
  name: "Login",
  tenantId: "",
  projectId: "p-1",
  chainHead: "",
  at: AT,
} as const;

/** Sends what the task page sends for a new project: two events directly after each other. */
async function sayTwoThings(app: RunningApp, boardFolderPath: string): Promise<void> {
  const said = (transmissionId: string) =>
    ({
      type: "broadcast",
      missionId: "m1",
      transmissionId,
      text: `${transmissionId}, ${WITH_SECRETS}`,
      targets: ["claude"],
      bundle: { hash: "", recordCount: 0, scope: "", isPlaceholder: true },
      dispatchedAt: AT,
      from: "operator",
    }) as const;
  // Neither call waits for the other, so the second can arrive before the first is recorded. Even
  // then, the history has to keep them in the order first, second.
  await Promise.all(
    ["first", "second"].map((id) =>
      app.ask("missionAppendEvent", { boardFolderPath, event: said(id), init }),
    ),
  );
}

const exported = (app: RunningApp, boardFolderPath: string) =>
  app.ask("evidenceExport", {
    projectId: "p-1",
    projectName: `Login ${WITH_SECRETS}`,
    projectKind: "build",
    boardFolderPath,
  });

test("exports the history of a project as a file that others can verify", async () => {
  const machine = await sharedMachine();
  const { board } = await openWorkshop(["true"], {}, machine);
  const app = await machine.running();
  const { taskId } = await createTask(app, board, "claude");
  await sayTwoThings(app, board);

  await mkdir(join(board, "canon"), { recursive: true });
  // Agrees with Claude's position, so the project's canon can decide the dispute.
  await writeFile(join(board, "canon", "stack.md"), "## Storage\nStore sessions in SQLite.\n");
  const dispute = await app.ask("fileDispute", {
    boardFolderPath: board,
    taskId,
    question: `Which storage do sessions use? ${WITH_SECRETS}`,
    candidates: [
      { agent: "claude", position: "Store sessions in SQLite" },
      { agent: "codex", position: "Keep everything elsewhere" },
    ],
    projectId: "p-1",
  });
  const request = { boardFolderPath: board, disputeId: dispute.id };
  expect(await app.ask("resolveDispute", request)).toMatchObject({
    cascadeStop: "project_canon",
    verdict: { candidateAgent: "claude" },
  });

  // Two exports at the same time must not end up in the same file.
  const packs = await Promise.all([exported(app, board), exported(app, board)]);
  const files = packs.map((pack) => (pack.ok ? pack.path : ""));
  expect(new Set(files).size).toBe(2);
  expect(files.map(dirname)).toEqual(Array(2).fill(join(machine.home, "Downloads")));
  for (const pack of packs) {
    // The three events are one `mission_init` and the two broadcasts.
    expect(pack).toMatchObject({ ok: true, eventCount: 3, authorityEventCount: 2 });
    const folder = await mkdtemp(join(machine.home, "unpacked-"));
    execFileSync("tar", ["-xzf", pack.ok ? pack.path : "", "-C", folder]);
    // `sha256sum` ends with an error code if a checksum is wrong, and `execFileSync` then throws.
    execFileSync("sha256sum", ["-c", "SHA256SUMS"], { cwd: folder, stdio: "ignore" });
    const log = await readFile(join(folder, "missions.jsonl"), "utf8");
    const events = log
      .trimEnd()
      .split("\n")
      .map((line) => JSON.parse(line));
    const kept = "password=[REDACTED] and [REDACTED aws_access_key]";
    // `mission_init` has no text, so it is listed by its type.
    expect(events.map(({ type, text }) => text ?? type)).toEqual([
      "mission_init",
      `first, ${kept}`,
      `second, ${kept}`,
    ]);
    expect(await findInFiles(folder, SECRETS)).toEqual([]);
  }
});

test("exports a project recorded by the hosted service with the service's signature", async () => {
  // Without a machine passed in, the workshop brings one along. The test changes its environment
  // and has to close it in the end.
  const { machine, board } = await openWorkshop(["true"]);
  onTestFinished(machine.close);
  const service = await useService(machine);
  const ledger = playLedger(service);
  const sealed = await makeSealedPack();
  await ledger.offer(sealed.path);
  // Set before `start`, so that the app already has the fingerprint when it verifies the signature
  // of the pack.
  machine.environment.CORVANE_RELEASE_PACK_KEY_FINGERPRINTS = sealed.fingerprint;
  await openKeyring(machine);
  const app = await machine.start();
  await signIn(machine, app, service);
  await createTask(app, board, "claude");
  await sayTwoThings(app, board);

  const decision = { cvProjectId: "p-1", cvProjectTitle: "Login", decisionText: "Use SQLite" };
  expect(await app.ask("tavrinDecisionWriteThrough", decision)).toMatchObject({ ok: true });
  expect(await exported(app, board)).toMatchObject({
    source: "platform-release-pack",
    signatureVerification: { status: "verified" },
  });
  // Without the service, the export must still succeed: it falls back to the local records and
  // gives the reason.
  service.close();
  expect(await exported(app, board)).toMatchObject({
    ok: true,
    source: "local-evidence-pack",
    platformFallbackReason: expect.stringContaining("Network error"),
  });
});
