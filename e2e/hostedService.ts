import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished } from "vitest";
import {
  type AccountService,
  startAccountService,
} from "../main/account/testing/accountService.js";
import type { Machine, RunningApp } from "./machine.js";

/** A hosted service that the next start of the application knows. */
export async function useService(machine: Machine): Promise<AccountService> {
  const service = await startAccountService();
  onTestFinished(service.close);
  machine.environment.CORVANE_API_BASE = service.origin;
  await machine.installProgram("xdg-open", `echo "$1" > "${machine.home}/opened"`);
  return service;
}

/** Signs in as the operator does: he confirms at the address that his browser was given. */
export async function signIn(
  machine: Machine,
  app: RunningApp,
  service: AccountService,
): Promise<void> {
  expect(await app.ask("beginBrowserSignIn")).toMatchObject({ ok: true });
  expect(await app.ask("pollBrowserSignIn")).toMatchObject({ state: "pending" });
  await confirmSignIn(machine, service);
  const complete = { ok: true, state: "complete", email: "ada@example.com" };
  expect(await app.ask("pollBrowserSignIn")).toEqual(complete);
}

/** What the operator does in his browser, at the address that it was given. */
export async function confirmSignIn(machine: Machine, service: AccountService): Promise<void> {
  service.confirm((await readFile(join(machine.home, "opened"), "utf8")).trim());
}

/** Every file below the folder that holds one of the texts. */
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
