import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, type BrowserContext, chromium, type Page } from "playwright-core";
import { build, preview } from "vite";
import { afterAll, beforeAll, beforeEach } from "vitest";
import {
  type AccountService,
  meteredCredits,
  startAccountService,
} from "../main/account/testing/accountService.js";
import { playHosted } from "../main/hosted/testing/hostedService.js";
import { findBrowser } from "../main/platform/browser/findBrowser.js";
import { withBuildVariables } from "./buildOnce.js";

const cleanups: (() => unknown)[] = [];
let browser: Browser;
/** As in real use, its address is not that of the page. */
export let service: AccountService;
/** The address of a page with the service and all sign-in providers. */
export let withService: string;
/** Each test gets a new one, without stored values. */
export let context: BrowserContext;

/** Call this once in a file whose tests open the page in an ordinary browser. */
export function openInBrowser(): void {
  beforeAll(async () => {
    service = await startAccountService();
    cleanups.push(service.close);
    playHosted(service);
    withService = await servePage({
      CORVANE_API_BASE: service.origin,
      CORVANE_MICROSOFT_CLIENT_ID: "microsoft-client",
      CORVANE_GOOGLE_CLIENT_ID: "google-client",
    });
    service.pageOrigin = withService;
    browser = await chromium.launch({ executablePath: findBrowser(), args: ["--no-sandbox"] });
    cleanups.push(() => browser.close());
  });

  afterAll(async () => {
    for (const cleanup of cleanups.reverse()) await cleanup();
  });

  beforeEach(async () => {
    service.credits = () => meteredCredits(12.5);
    service.email = "ada@example.com";
    service.password = "open sesame";
    service.before.clear();
    service.requests.length = 0;
    context = await browser.newContext();
    return () => context.close();
  });
}

/** Builds the page with these variables. Returns its address. */
export async function servePage(variables: Record<string, string>): Promise<string> {
  const outDir = await mkdtemp(join(tmpdir(), "ostrand-web-"));
  const own = { configFile: "vite.web.config.ts", logLevel: "error" as const };
  await withBuildVariables(variables, () => build({ ...own, build: { outDir } }));
  const server = await preview({
    ...own,
    build: { outDir },
    preview: { port: 0, strictPort: false },
  });
  cleanups.push(() => server.close());
  cleanups.push(() => rm(outDir, { recursive: true }));
  return new URL(server.resolvedUrls?.local[0] ?? "").origin;
}

export async function open(origin: string): Promise<Page> {
  const page = await context.newPage();
  await page.goto(origin);
  return page;
}

/** Clicks in a tab behind another one would wait, because it is drawn only once a second. */
export async function press(page: Page, name: string | RegExp): Promise<void> {
  await page.bringToFront();
  await page.getByRole("button", { name }).click();
}

export const recentTasks = (page: Page) => page.locator(".rail .recent .row").allTextContents();

export async function signIn(page: Page, email = "ada@example.com"): Promise<void> {
  await tryToSignIn(page, email);
  await page.locator("form").waitFor({ state: "detached" });
}

export async function tryToSignIn(page: Page, email: string): Promise<void> {
  await page.bringToFront();
  await page.getByLabel("Email").fill(email);
  await page.getByLabel("Password").fill(service.password);
  await page.locator("form").getByRole("button", { name: "Sign in" }).click();
}

export async function writeTask(page: Page, text: string): Promise<void> {
  await press(page, "New task");
  await page.getByRole("textbox", { name: "The work" }).fill(text);
  await press(page, "Open task");
  await page.getByText("Mission ready").waitFor();
}
