import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished } from "vitest";
import {
  type AccountService,
  startAccountService,
} from "../main/account/testing/accountService.js";
import type { Machine, RunningApp } from "./machine.js";

/** Starts a hosted service for one test. The application uses it from its next start on. */
export async function useService(machine: Machine): Promise<AccountService> {
  const service = await connectService(machine);
  onTestFinished(service.close);
  return service;
}

/** The same for several tests, which have to close the service themselves. */
export async function connectService(machine: Machine): Promise<AccountService> {
  const service = await startAccountService();
  machine.environment.CORVANE_API_BASE = service.origin;
  await machine.installProgram("xdg-open", `echo "$1" > "${machine.home}/opened"`);
  return service;
}

/** Signs in like the operator: he confirms at the address that opens in his browser. */
export async function signIn(
  machine: Machine,
  app: RunningApp,
  service: AccountService,
): Promise<void> {
  expect(await app.ask("beginBrowserSignIn")).toMatchObject({ ok: true });
  expect(await app.ask("pollBrowserSignIn")).toMatchObject({ state: "pending" });
  await confirmSignIn(machine, service);
  const question = await app.ask("pollBrowserSignIn");
  const id = "confirmationId" in question ? question.confirmationId : "";
  const complete = { ok: true, state: "complete", email: "ada@example.com" };
  expect(await app.ask("confirmBrowserSignIn", true, id)).toEqual(complete);
}

/** Does what the operator does in his browser, at the address that was opened there. */
export async function confirmSignIn(machine: Machine, service: AccountService): Promise<void> {
  service.confirm((await readFile(join(machine.home, "opened"), "utf8")).trim());
}

/** All files in the folder that contain one of the texts. */
export async function findInFiles(folder: string, texts: readonly string[]): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const found: string[] = [];
  for (const entry of entries.filter((each) => each.isFile())) {
    const file = join(entry.parentPath, entry.name);
    const content = await readFile(file, "latin1").catch(() => "");
    if (texts.some((text) => content.includes(text))) found.push(file);
  }
  return found;
}
