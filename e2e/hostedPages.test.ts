import { afterAll, beforeEach, expect, onTestFailed, test } from "vitest";
import { type AccountService, meteredCredits } from "../main/account/testing/accountService.js";
import { playHosted } from "../main/hosted/testing/hostedService.js";
import { confirmSignIn, connectService, findInFiles, signIn } from "./hostedService.js";
import { openKeyring } from "./keyring.js";
import { type Machine, openMachine, openOnBoard, prepareRuns, type RunningApp } from "./machine.js";
import {
  createTask,
  enterNotes,
  installSorter,
  openProject,
  openWorkshop,
  type Workshop,
} from "./workshop.js";

const REVIEW = "/v1/veldrum/synthesize";

/** Shared by the tests. After a failed one, the next opens a new machine. */
let machine: Machine | undefined;
let service: AccountService;
let workshop: Workshop;
let balance: number;

beforeEach(async () => {
  if (!machine) {
    machine = await openMachine();
    prepareRuns(machine);
    service = await connectService(machine);
    await openKeyring(machine);
  }
  onTestFailed(closeMachine);
  workshop = await openWorkshop(["true"], {}, machine);
  service.requests.length = 0;
  service.before.clear();
  playHosted(service);
  balance = 12.5;
  service.credits = () => meteredCredits(balance);
});
afterAll(closeMachine);

async function closeMachine(): Promise<void> {
  service.close();
  await machine?.close();
  machine = undefined;
}

async function openBoard({ isSignedIn }: { isSignedIn: boolean }): Promise<RunningApp> {
  const { machine: own, board, repository } = workshop;
  const app = await own.running();
  await app.ask("logout");
  if (isSignedIn) await signIn(own, app, service);
  await createTask(app, board, "codex");
  await openOnBoard(app, board, { stored: { "corvane.sandboxRepoPath": repository.top } });
  return app;
}

const thread = ({ page }: RunningApp) => page.getByRole("region", { name: "Task thread" });
const ask = ({ page }: RunningApp) =>
  page.getByRole("button", { name: "Ask Ostrand" }).first().click();

test("reports a paid review whose answer was lost, even after quitting during the review", async () => {
  const app = await openBoard({ isSignedIn: true });
  const { page } = app;
  await enterNotes(app);
  await page.locator(".rail .run-mode", { hasText: "$12.50" }).waitFor();

  service.before.set(REVIEW, async () => {
    balance -= 0.25;
    return { status: 200, body: { synthesized_response: "Sound." }, breaksOff: true };
  });
  await ask(app);
  await thread(app)
    .getByText(/It may have been charged; check your balance before you ask again\./)
    .waitFor();
  await page.locator(".rail .run-mode", { hasText: "$12.25" }).waitFor();

  const detail = `Down. ${"x".repeat(3_500_000)}`;
  service.before.set(REVIEW, async () => ({ status: 500, body: { detail } }));
  for (let refusal = 1; refusal <= 5; refusal += 1) {
    await ask(app);
    await thread(app)
      .getByText(/Backend 500: Down\./)
      .nth(refusal - 1)
      .waitFor();
  }
  expect((await thread(app).innerText()).length).toBeLessThan(10_000);
  const message = page.getByRole("textbox", { name: "Message" });
  await message.fill("Written afterwards.");
  await message.press("Enter");
  await thread(app).getByText("Written afterwards.").waitFor();

  const held = service.hold(REVIEW);
  await ask(app);
  await held.arrived;
  await thread(app).getByText("The hosted service is reviewing this task.").waitFor();
  const address = new URL(page.url()).hash;
  await app.quit();
  held.release();

  const next = await workshop.machine.running();
  await next.page.evaluate((hash) => {
    location.hash = hash;
  }, address);
  await thread(next).getByText("Written afterwards.").waitFor();
  await thread(next).getByText("No answer arrived; it may have been charged.").waitFor();
  expect(await findInFiles(workshop.board, service.tokens)).toEqual([]);
});

test("completes a sign-in on any page, and keeps it when the service shows a maintenance page", async () => {
  const app = await openBoard({ isSignedIn: false });
  const { page } = app;
  await page.keyboard.press("Control+,");
  const account = page.getByRole("region", { name: "Account" });
  const device = service.hold("/v1/corvane/desktop-auth/device");
  await account.getByRole("button", { name: "Continue in browser" }).click();
  await device.arrived;
  await account.getByRole("button", { name: "Cancel sign-in" }).click();
  device.release();
  await account.getByRole("button", { name: "Continue in browser" }).click();
  await account.getByText("Finish in your browser").waitFor();
  await page.keyboard.press("Control+1");
  await account.waitFor({ state: "detached" });
  await confirmSignIn(workshop.machine, service);
  await page.getByRole("button", { name: "Continue as ada@example.com?" }).waitFor();
  await page.keyboard.press("Control+,");
  await account.getByRole("button", { name: "Continue", exact: true }).click();
  await page.locator(".rail .run-mode", { hasText: "$12.50" }).waitFor();

  service.expireAccessTokens();
  service.before.set("/v1/auth/refresh", async () => ({ status: 200, text: "<html>Back soon" }));
  expect(await app.ask("fleetCredits")).toMatchObject({ ok: false });
  service.before.clear();
  expect(await app.ask("fleetCredits")).toMatchObject({ ok: true });
});

test("shows the main process's state of the account, even after leaving Settings", async () => {
  const app = await openBoard({ isSignedIn: false });
  const { page } = app;
  await page.getByRole("button", { name: "Settings" }).click();
  const account = page.getByRole("region", { name: "Account" });
  await account.getByText("Not signed in").waitFor();
  await account.getByRole("button", { name: "Continue in browser" }).click();
  await account.getByText("Finish in your browser").waitFor();
  await confirmSignIn(workshop.machine, service);
  await account.getByRole("button", { name: "Continue", exact: true }).click();
  await account.getByText("Signed in as ada@example.com.").waitFor();
  await page.locator(".rail .run-mode", { hasText: "$12.50" }).waitFor();
  await page.getByText("Available credits").waitFor();

  await page.keyboard.press("Control+1");
  await account.waitFor({ state: "detached" });
  await page.keyboard.press("Control+,");
  await account.getByText("✓ Signed in").waitFor();
  await account.getByRole("button", { name: "Sign out" }).click();
  await account.getByText("Not signed in").waitFor();
  expect(await app.ask("authStatus")).toMatchObject({ signedIn: false });
});

test("compares with Reconcile only what the agent itself said about its work", async () => {
  const verdict = "I sorted the whole list.";
  await installSorter(workshop.machine, "codex", { state: "REVIEW_READY", verdict });
  const app = await openBoard({ isSignedIn: true });
  const { page } = app;
  await enterNotes(app);
  await page.getByRole("button", { name: "Ready to launch" }).click();
  await page.getByRole("button", { name: "Start local agents" }).click();
  const lane = page.locator("[data-testid=crew-lane][data-agent=codex]");
  await lane.getByText("More — what it touched").click();
  await lane.getByRole("button", { name: "Reconcile" }).click();
  await lane.getByText("(1 claim checked)").waitFor();
  const { body } = service.requests.find(({ path }) => path.endsWith("/reconcile")) ?? {};
  expect(body?.claims).toEqual([verdict]);
});

test("sends a reviewer no credentials, and his task even with a long log", async () => {
  const app = await openBoard({ isSignedIn: true });
  const { page } = app;
  const key = `ghp_${"k".repeat(36)}`;
  await openProject(app, workshop.board, {
    chat: [{ id: "m-1", role: "crew", label: "Codex", body: key }],
  });
  const message = page.getByRole("textbox", { name: "Message" });
  await message.fill(`${"log ".repeat(15_000)}${key}`);
  await message.press("Enter");
  await ask(app);
  await page.getByText("Hosted review ready").waitFor();
  const { body } = service.requests.find(({ path }) => path === REVIEW) ?? {};
  const prompt = String(body?.prompt);
  expect(prompt).toContain("[REDACTED github_token]");
  expect(prompt).not.toContain("ghp_");
  expect(prompt).toMatch(/should run next\.$/);
});
