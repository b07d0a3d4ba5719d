/*
 * Runs the browser edition against a page with no service and against one with a test service, and
 * checks what it stores, sends and shows. Most tests open a page, sign in or start without an
 * account, write a task and then disturb something: they reload, sign out, close a tab or let the
 * session expire. The test service can hold back a request or replace its answer, which lets a
 * test act at the very moment when a review is pending. Such a hold must be set before the button
 * that sends the request is pressed.
 */
import type { Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { meteredCredits } from "../main/account/testing/accountService.js";
import {
  context,
  open,
  openInBrowser,
  press,
  recentTasks,
  servePage,
  service,
  signIn,
  withService,
  writeTask,
} from "./webPage.js";

openInBrowser();

/** The address of a page that has neither a service nor providers to sign in with. */
let withoutService: string;

beforeAll(async () => {
  withoutService = await servePage({ CORVANE_API_BASE: " " });
});

/**
 * The paths of two requests to the service. They serve to intercept these requests and to find
 * them among the recorded ones.
 */
const CREDITS = "/v1/admin/credits";
const REVIEW = "/v1/veldrum/synthesize";

test("keeps work without an account in the browser, and sends nothing", async () => {
  const page = await context.newPage();
  const asked = new Set<string>();
  // Listens before the first navigation, so that the requests for the page itself are counted too.
  page.on("request", (request) => asked.add(new URL(request.url()).origin));
  await page.goto(withoutService);
  await press(page, "Start without an account");

  // The browser's private folder replaces one that the operator would choose.
  await page.evaluate(async () => {
    const shop = await (await navigator.storage.getDirectory()).getDirectoryHandle("shop", {
      create: true,
    });
    const file = await shop.getFileHandle("readme.md", { create: true });
    const writer = await file.createWritable();
    await writer.write("# Shop");
    await writer.close();
    // The replacement lasts only until the page is reloaded. After that, the folder's name has to
    // come from what the app stored.
    window.showDirectoryPicker = async () => shop;
  });
  await page.getByRole("textbox", { name: "The work" }).fill("Sell tea");
  await press(page, /Attach/);
  await press(page, "Folder");
  await press(page, "Choose local folder…");
  await page.getByText("1 prioritized file sampled").waitFor();
  await press(page, "Open task");
  await page.getByText("Mission ready").waitFor();

  await page.reload();
  await page.getByText("Sell tea").first().waitFor();
  expect(await page.locator(".rail .source").textContent()).toContain("shop");
  await page.getByRole("textbox", { name: "Message" }).fill("And coffee");
  await page.keyboard.press("Enter");
  await press(page, "Ready for an agent");
  await page.getByRole("heading", { name: "Task", exact: true }).waitFor();
  // Nothing may lead to a service that this build doesn't have.
  const offers = /sign[- ]?(in|out)\b|ask ostrand|hosted review|credits|cloud|start local agents/i;
  // This text has to be there first. An absence proves little on a page that hasn't been drawn
  // yet.
  expect(await page.locator("body").innerText()).toContain("Saved to this task.");
  expect(await page.locator("body").innerText()).not.toMatch(offers);
  await press(page, "Settings");
  await page.getByText("This build of Ostrand has no hosted service.").waitFor();
  expect(await page.locator("body").innerText()).not.toMatch(offers);
  await press(page, "Preview");
  await page.getByRole("menuitem", { name: "Settings" }).waitFor();
  expect(await page.getByRole("menu").innerText()).not.toMatch(offers);
  // The set holds origins, so any number of requests to the page's own server leaves one entry,
  // and a single request elsewhere adds a second.
  expect([...asked]).toEqual([withoutService]);
});

test("finds every task and a half-written idea again, also on a phone", async () => {
  const page = await open(withoutService);
  await press(page, "Start without an account");
  await writeTask(page, "Task 1");
  // Finds the stored entry by its content and not by its key, then replaces its one task with ten
  // copies that differ in id and title. The reload afterwards makes the app read them.
  await page.evaluate(() => {
    const [key = "", text = ""] =
      Object.entries({ ...localStorage }).find(([, value]) => value.includes("Task 1")) ?? [];
    const [first] = Object.values<object>(JSON.parse(text));
    const all = Array.from({ length: 10 }, (_, index) => {
      const id = `p-${index + 1}`;
      return [id, { ...first, id, title: `Task ${index + 1}` }];
    });
    localStorage.setItem(key, JSON.stringify(Object.fromEntries(all)));
    location.hash = "#/build";
  });
  await page.reload();
  await press(page, "New task");
  const idea = page.getByRole("textbox", { name: "The work" });
  await idea.fill("Half a sen");
  await press(page, "Settings");
  await page.goBack();
  await page.setViewportSize({ width: 390, height: 844 });
  await page.reload();
  expect(await idea.inputValue()).toBe("Half a sen");
  const titles = await page.locator(".saved-tasks .row strong").allTextContents();
  // The expected list runs from "Task 10" down to "Task 1", so the task stored last comes first
  // and none is cut off.
  expect(titles).toEqual(Array.from({ length: 10 }, (_, index) => `Task ${10 - index}`));
  // The space at the end keeps "Task 10" from matching as well.
  await press(page, /^Task 1 /);
  const title = page.locator(".task-head h1", { hasText: "Task 1" });
  expect((await title.boundingBox())?.width).toBeGreaterThan(30);
  // The menu for the other tabs must not lie over one of them.
  for (const tab of ["Dashboard", "Preview"]) await page.getByRole("tab", { name: tab }).click();
  await press(page, "Ready for an agent");
  const panel = page.getByRole("dialog", { name: "Task" });
  await expect.poll(async () => (await panel.boundingBox())?.x).toBeGreaterThanOrEqual(64);
  // Here the panel covers the thread.
  await press(page, "Steer task");
  await panel.waitFor({ state: "detached" });
  // Nothing is clicked first: the button must have closed the panel and put the focus into the
  // message box.
  await page.keyboard.type("Also in Europe");
  expect(await page.getByRole("textbox", { name: "Message" }).inputValue()).toBe("Also in Europe");
});

test("works without storage, and says that nothing is kept", async () => {
  // Runs before the page's own scripts, so even the first look at the storage throws. Reading the
  // property is enough to fail, without calling a method on it.
  await context.addInitScript(() =>
    Object.defineProperty(window, "localStorage", {
      get() {
        throw new DOMException("Denied", "SecurityError");
      },
    }),
  );
  const page = await open(withService);
  await signIn(page);
  await page.getByText("This browser doesn’t let Ostrand save anything.").waitFor();
  await writeTask(page, "For now");
  // The task is still listed, although it can only be kept in memory here.
  expect(await recentTasks(page)).toEqual(["For now"]);
  await page.getByRole("textbox", { name: "Message" }).fill("More");
  await page.keyboard.press("Enter");
  await press(page, "Hosted review ready");
  await page.getByRole("heading", { name: "Task", exact: true }).waitFor();
  const texts = [await page.locator("main").innerText()];
  await press(page, "Settings");
  await page.getByText("Usage & billing").first().waitFor();
  texts.push(await page.locator("main").innerText());
  // Collects every line with the word "saved" from both views. Exactly one may be left, the
  // warning, so no other line can claim that something was saved.
  expect(texts.join("\n").match(/.*\bsaved\b.*/gi)).toEqual(["The latest changes aren’t saved."]);
});

test("shows the same balance in the navigation, the menu and Settings", async () => {
  const page = await open(withService);
  await signIn(page);
  // The label and the amount are separate pieces of text, which is why no space stands between
  // them here.
  await page.locator(".rail .run-mode", { hasText: "Cloud · metered$12.50" }).waitFor();
  await press(page, "ada");
  await page.getByText("$12.50 left").waitFor();
  await page.getByRole("menuitem", { name: "Settings" }).click();
  // Changes the balance at the service only. The page learns of it when it is refreshed.
  service.credits = () => meteredCredits(3);
  await press(page, "Refresh");
  await page.locator(".rail .run-mode", { hasText: "$3.00" }).waitFor();

  // One failed refresh has to be reported, and the next good one must bring the balance back.
  service.before.set(CREDITS, async () => ({ status: 503 }));
  await press(page, "Refresh");
  await page.getByText("Backend returned 503").waitFor();
  service.before.clear();
  await press(page, "Refresh");
  await page.locator(".rail .run-mode", { hasText: "$3.00" }).waitFor();
});

test("adds a review to the conversation, but not after signing out", async () => {
  const page = await open(withService);
  await signIn(page);
  await writeTask(page, "Sell tea");
  // The page has more than one button of this name, so this takes the one in the header.
  const ask = page.locator(".task-page > header").getByRole("button", { name: "Ask Ostrand" });
  await ask.click();
  await page.getByText("Hosted review ready").first().waitFor();
  await page.getByText("Sound.").first().waitFor();

  const review = service.hold(REVIEW);
  await ask.click();
  // Signing out has to happen while the review is under way, so this waits until the service has
  // the request.
  await review.arrived;
  await press(page, "ada");
  await page.getByRole("menuitem", { name: "Sign out" }).click();
  await press(page, "Sign out");
  await page.getByText("Sign in to Ostrand").waitFor();
  review.release();
  // Gives the late answer time to be stored by mistake. The check covers the first review's answer
  // as well, which has the same text.
  await page.waitForTimeout(500);
  expect(await page.evaluate(() => JSON.stringify(localStorage))).not.toContain("Sound.");
});

test("reviews all that was attached and typed, and pays once for two tabs", async () => {
  const page = await open(withService);
  await signIn(page);
  await press(page, "New task");
  await page.getByRole("textbox", { name: "The work" }).fill("Sell tea");
  await press(page, /Attach/);
  await press(page, "Paste");
  await page.getByLabel("Paste context").fill("Prices are in cents.\npassword=hunter2hunter2");
  await press(page, "Upload");
  // A browser may take the ending `.ts` for a video format. The file must be read as text all the
  // same.
  const file = { name: "shop.ts", mimeType: "video/mp2t", buffer: Buffer.from("sell(tea);") };
  // This one is announced as plain text, but is left out because of its name.
  const keys = { name: "server.pem", mimeType: "text/plain", buffer: Buffer.from("MIIB") };
  await page.locator("input[type=file]").setInputFiles([file, keys]);
  await page.getByText("shop.ts").waitFor();
  await press(page, "Open task");
  await page
    .getByText("because such files usually hold secrets: server.pem; without 1 passage")
    .waitFor();
  // What was attached has to outlast the reload, because the review is asked for only afterwards.
  await page.reload();
  await page.getByRole("textbox", { name: "Message" }).fill("Is the price right?");
  const review = service.hold(REVIEW);
  await page.locator(".reply").getByRole("button", { name: "Ask Ostrand" }).click();
  await review.arrived;

  const second = await context.newPage();
  await second.goto(page.url());
  await second.getByText("Under review").waitFor();
  await second.getByRole("button", { name: "Thinking..." }).waitFor();
  expect(await second.getByRole("button", { name: "Ask Ostrand" }).count()).toBe(0);
  // The watch begins before the answer is released, so that a message which appears only briefly
  // isn't missed.
  const lost = watchFor(second, "No answer");
  review.release();
  for (const tab of [page, second]) await tab.getByText("Sound.").first().waitFor();
  expect(await lost()).toBe(false);

  // The second tab showed the pending review and received its answer, yet only one request may
  // have been sent.
  const asked = service.requests.filter(({ path }) => path === REVIEW);
  expect(asked).toHaveLength(1);
  expect(asked[0]?.text).toContain("Is the price right?");
  expect(asked[0]?.text).toContain("Prices are in cents.");
  expect(asked[0]?.text).toContain("sell(tea);");
  // Neither the password line from the pasted text nor the content of the key file may reach the
  // service.
  expect(asked[0]?.text).not.toMatch(/hunter2|MIIB/);

  // Nobody waits any more after the only tab that did was closed.
  const unanswered = service.hold(REVIEW);
  await page.locator(".reply").getByRole("button", { name: "Ask Ostrand" }).click();
  await unanswered.arrived;
  await second.getByText("Under review").waitFor();
  // The request belonged to this tab. The other one must notice that it is gone and stop showing
  // the review as pending.
  await page.close();
  await second.getByText("No answer arrived; it may have been charged.").waitFor();
  unanswered.release();
});

/** The returned function says whether the text was shown meanwhile, even for a moment. */
function watchFor(page: Page, text: string): () => Promise<boolean> {
  const shown = page.waitForFunction((wanted) => document.body.textContent.includes(wanted), text);
  // Running out of time or closing the page counts as not seen, and doesn't raise an error.
  const seen = shown.then(
    () => true,
    () => false,
  );
  // Allows another 300 ms for the text to turn up. If it was seen earlier, that result is already
  // settled and wins.
  return () => Promise.race([seen, page.waitForTimeout(300).then(() => false)]);
}

test("brings a paid answer to its owner, although his session ran out meanwhile", async () => {
  const page = await open(withService);
  await signIn(page);
  await writeTask(page, "Sell tea");
  // Does nothing until the request arrives, when it is replaced by the function that answers it.
  // It may therefore be called only after `asked` has resolved.
  let answer = () => {};
  const body = { synthesized_response: "Sound.", request_id: "r-1" };
  const asked = new Promise<void>((arrived) =>
    service.before.set(REVIEW, () => {
      arrived();
      return new Promise((resolve) => {
        answer = () => resolve({ status: 200, body });
      });
    }),
  );
  await page.locator(".reply").getByRole("button", { name: "Ask Ostrand" }).click();
  await asked;
  // The request was accepted with a valid token and is still open. Only what the page does next
  // meets the expired session.
  service.expireAccessTokens();
  await press(page, "Settings");
  await page.getByText("This browser holds 1 task of ada@example.com.").waitFor();
  await signIn(page);
  // Opens the task again before the answer is given, so the answer must find its way to a task
  // that was put away and brought back.
  await page.locator(".rail .recent .row").click();
  answer();
  await page.getByText("Sound.").first().waitFor();
});

test("keeps the layout with a long e-mail address", async () => {
  const page = await open(withService);
  await page.setViewportSize({ width: 600, height: 900 });
  // That makes 320 characters without a place to break the line.
  await signIn(page, `${"a".repeat(308)}@example.com`);
  await press(page, "Settings");
  await page.getByText("Signed in as").waitFor();
  const tooWide = await page.evaluate(() => {
    const main = document.querySelector("main");
    // Without a main element this gives null, which fails the comparison with zero.
    return main && main.scrollWidth - main.clientWidth;
  });
  expect(tooWide).toBe(0);
  // The button shows only the part before the @ sign.
  await press(page, /^a+$/);
  const menu = await page.getByRole("menu").boundingBox();
  expect(menu?.width).toBeLessThan(400);
});
