/*
 * Drives the built page in a real browser against an account service that runs beside the tests,
 * and checks whose work stays in the browser when sessions end, accounts change or storage is
 * full. The hooks of openInBrowser give each test a new browser context and reset the service's
 * address, password, handlers and recorded requests. Tabs opened in one test share that context,
 * and so its localStorage. Tests typically hold or expire something in the service, act on the
 * page, and wait for visible text before they read a value. Scripted replies replace Microsoft and
 * Google, steered by two module variables that no hook resets.
 */
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { PROJECTS_KEY } from "../common/shell/pageValues.js";
import { startAccountService } from "../main/account/testing/accountService.js";
import {
  context,
  open,
  openInBrowser,
  press,
  recentTasks,
  service,
  signIn,
  tryToSignIn,
  withService,
  writeTask,
} from "./webPage.js";

// Registers the hooks that assign service, withService and context, so tests may read these
// imports only inside their bodies.
openInBrowser();

const CREDITS = "/v1/admin/credits";

test("covers the work when the session expires, and never shows it to another account", async () => {
  const page = await open(withService);
  // Must come before the sign-in, which triggers this request. Held back, it leaves time to write
  // a task, a draft and open the palette while the session still looks valid.
  const credits = service.hold(CREDITS);
  await signIn(page);
  await credits.arrived;
  await writeTask(page, "Ada's task");
  await press(page, "New task");
  await page.getByRole("textbox", { name: "The work" }).fill("Half a sen");
  await page.keyboard.press("Control+k");
  const palette = page.getByRole("dialog", { name: "Command palette" });
  await palette.waitFor();
  // The service answers late, and the session is no longer valid.
  service.expireAccessTokens();
  credits.release();

  await page
    .getByText("This browser holds 1 task and an unsent draft of ada@example.com.")
    .waitFor();
  await palette.waitFor({ state: "detached" });
  // The capitals must not make this another account: no question appears, and the task and the
  // draft are still there afterwards.
  await signIn(page, "Ada@Example.com");
  await page.keyboard.press("Escape");
  expect(await page.getByRole("textbox", { name: "The work" }).inputValue()).toBe("Half a sen");
  expect(await recentTasks(page)).toEqual(["Ada's task"]);

  // The amount comes from the 12.5 credits set before each test. Once it shows, the credits
  // request of the new session is over, and the next hold can't catch it by mistake.
  await page.locator(".rail .run-mode", { hasText: "$12.50" }).waitFor();
  service.expireAccessTokens();
  // The settings ask for the credits again. The refusal is held until the account menu is open, to
  // show that the sign-in form also closes a menu.
  const refreshed = service.hold(CREDITS);
  await page.getByRole("button", { name: "Settings" }).click();
  await refreshed.arrived;
  await page.getByRole("button", { name: "Ada", exact: true }).click();
  await page.getByRole("menu").waitFor();
  refreshed.release();
  await page.getByRole("menu").waitFor({ state: "detached" });
  // A locator looks for its element only when it is used, so this one serves for both attempts
  // below.
  const question = page.getByRole("alertdialog", {
    name: "Remove 1 task and an unsent draft of ada@example.com?",
  });
  // The form stays behind the question, so signIn, which waits for the form to disappear, would
  // hang here.
  await tryToSignIn(page, "bob@example.com");
  await question.getByText("You are signing in as bob@example.com.").waitFor();
  await press(page, "Cancel");
  await page
    .getByText("This browser holds 1 task and an unsent draft of ada@example.com.")
    .waitFor();
  // After Cancel, nothing may have been removed or remembered as agreed: the same question has to
  // come up again.
  await tryToSignIn(page, "bob@example.com");
  await question.waitFor();
  await press(page, "Remove and sign in");
  await page.getByText("No tasks yet.").waitFor();
  const { "corvane.webJwt": token, ...others } = await page.evaluate(
    (): Record<string, string> => ({ ...localStorage }),
  );
  // The token is random, and may contain any few letters.
  expect(token).not.toMatch(/refresh-/i);
  const stored = JSON.stringify(others);
  // Shows that the new account was stored. Without this, the next check would also pass on an
  // empty storage.
  expect(stored).toContain("bob@example.com");
  expect(stored).not.toMatch(/ada|refresh-/i);
});

test("keeps the work of an account without an address until somebody removes it", async () => {
  // The route has to exist before the page opens, or the page would load Google's real script.
  await playGoogle();
  // Neither the service nor the credential names an address now, because playGoogle has emptied
  // googleAddress.
  service.email = null;
  const page = await open(withService);
  await signInWithGoogle(page);
  await writeTask(page, "Sell tea");
  // Expiry alone changes nothing on the page. Opening the settings sends a request, and its
  // refusal brings up the sign-in form.
  service.expireAccessTokens();
  await press(page, "Settings");
  await page.getByText("This browser holds 1 task of an account without an address.").waitFor();
  // It can't be recognised, not even when it signs in again.
  await signInWithGoogle(page);
  await page.getByRole("alertdialog", { name: /^Remove 1 task of an account/ }).waitFor();
  await press(page, "Cancel");
  await press(page, "Start without an account");
  expect(await recentTasks(page)).toEqual(["Sell tea"]);
  await page.locator(".rail .foot button").click();
  await page.getByRole("menuitem", { name: "Remove this work" }).click();
  // The menu item and the button that confirms have the same text; press looks for the role of a
  // button and so finds the second.
  await press(page, "Remove this work");
  await page.getByText("Sign in to Ostrand").waitFor();

  // The credential names the address that the service's answer lacks.
  googleAddress = "ada@example.com";
  await signInWithGoogle(page);
  await page.getByRole("button", { name: "ada", exact: true }).waitFor();
});

test("asks before another account removes a half-written idea of any tab", async () => {
  const page = await open(withService);
  await signIn(page);
  // This tab is signed in from the start through the shared storage. Its draft must count although
  // the other tab shows the question.
  const other = await open(withService);
  await other.getByRole("textbox", { name: "The work" }).fill("Half a sen");
  service.expireAccessTokens();
  await press(page, "Settings");
  await page.getByText("This browser holds an unsent draft of ada@example.com.").waitFor();
  // tryToSignIn types the current password of the service, so the outdated one has to be typed by
  // hand.
  service.password = "another one";
  await page.getByLabel("Password").fill("open sesame");
  await page.keyboard.press("Enter");
  await page.getByText("Incorrect email or password.").waitFor();
  // The focus is in the password field again.
  await page.keyboard.press("Control+a");
  await page.keyboard.type(service.password);
  await page.getByLabel("Email").fill("bob@example.com");
  await page.getByLabel("Password").press("Enter");
  await page.getByRole("alertdialog", { name: /^Remove an unsent draft of ada@/ }).waitFor();
  await page.keyboard.press("Escape");
  await signIn(page);
  expect(await other.getByRole("textbox", { name: "The work" }).inputValue()).toBe("Half a sen");
  // A draft counts as long as its tab is open. With the tab gone, signing out needs no
  // confirmation.
  await other.close();
  // Nothing is left to ask about.
  await page.locator(".rail .foot button").click();
  await page.getByRole("menuitem", { name: "Sign out" }).click();
  await page.getByText("Sign in to Ostrand").waitFor();
});

test("asks before another account removes tasks that can't be read", async () => {
  const page = await open(withService);
  await signIn(page);
  // The text isn't valid JSON, so the tasks can't be counted, yet they must not pass for an empty
  // list. The key is an argument because the function runs in the page, where imports of this file
  // don't exist.
  await page.evaluate((key) => localStorage.setItem(key, "{ torn"), PROJECTS_KEY);
  service.expireAccessTokens();
  await page.reload();
  await tryToSignIn(page, "bob@example.com");
  await page.getByRole("alertdialog", { name: /^Remove unreadable tasks of ada@/ }).waitFor();
  // As long as the question is unanswered, even a damaged value stays exactly as it was.
  expect(await page.evaluate((key) => localStorage.getItem(key), PROJECTS_KEY)).toBe("{ torn");
});

test("hands on no work through a full storage", async () => {
  const page = await open(withService);
  await press(page, "Start without an account");
  await writeTask(page, "Sell tea");
  await press(page, "Open Settings");
  await press(page, "Sign in");
  await fillStorage(page);
  // The next account would inherit the task, since nothing says whose it is.
  await tryToSignIn(page, "ada@example.com");
  await page.getByText("The storage of this page is full").waitFor();
  await freeStorage(page);
  await signIn(page);

  await fillStorage(page);
  await writeTask(page, "Sell coffee");
  // The wait starts before the reload, since the dialog could otherwise open unnoticed.
  const leaving = page.waitForEvent("dialog");
  // The timer lets this call return first. A reload that a dialog holds up would keep the call
  // itself waiting.
  await page.evaluate(() => void setTimeout(() => location.reload()));
  // Dismissing the dialog stays on the page, which still has the unsaved task in memory.
  await (await leaving).dismiss();
  await page.getByText("The latest changes aren’t saved.").waitFor();
  const other = await open(withService);
  await press(page, "ada");
  await page.getByRole("menuitem", { name: "Sign out" }).click();
  await press(page, "Sign out");
  await signIn(page, "bob@example.com");
  await other.getByRole("button", { name: "bob" }).waitFor();
  // The second tab was open during the change of accounts, and must drop what it knew as well.
  expect(await recentTasks(other)).toEqual([]);
  expect(page.url()).toBe(`${withService}/#/build`);
});

/**
 * Leaves no room for even one more character under a new key, so that the page's next larger write
 * fails.
 */
async function fillStorage(page: Page): Promise<void> {
  await page.evaluate(() => {
    // Keeps a size while it fits and halves it when it fails, down to a single character. With
    // room for 5,000,000 characters, 8,388,608 fails, 4,194,304 fits, then 2,097,152 and 1,048,576
    // fail and 524,288 fits. The number in the key grows after failures too, so no part overwrites
    // another.
    for (let part = 0, size = 2 ** 23; size >= 1; part += 1) {
      try {
        localStorage.setItem(`filling-${part}`, "x".repeat(size));
      } catch {
        size /= 2;
      }
    }
  });
}

async function freeStorage(page: Page): Promise<void> {
  await page.evaluate(() => {
    // Object.keys returns a finished list, so removing entries on the way skips none. The page's
    // own values stay.
    for (const key of Object.keys(localStorage)) {
      if (key.startsWith("filling-")) localStorage.removeItem(key);
    }
  });
}

test("shows no half-written text to the next person in a tab that was elsewhere", async () => {
  const page = await open(withService);
  await signIn(page);
  await page.getByRole("textbox", { name: "The work" }).fill("Ada's idea");
  // Away from the page, the tab can't hear of the sign-out in the other one. It has to find out
  // when it comes back.
  await page.goto("about:blank");
  const other = await open(withService);
  await other.locator(".rail .foot button").click();
  await other.getByRole("menuitem", { name: "Sign out" }).click();
  await signIn(other, "bob@example.com");
  await page.goto(withService);
  expect(await page.getByRole("textbox", { name: "The work" }).inputValue()).toBe("");
});

test("never sends the password to another server after a redirect", async () => {
  const other = await startAccountService();
  onTestFinished(other.close);
  other.pageOrigin = withService;
  const location = `${other.origin}/v1/auth/login`;
  // Status 307 makes a browser repeat the request with the same method and body, which here
  // includes the password. The handler is cleared before the next test.
  service.before.set("/v1/auth/login", async () => ({ status: 307, headers: { location } }));
  const page = await open(withService);
  await page.getByLabel("Email").fill("ada@example.com");
  await page.getByLabel("Password").fill(service.password);
  await press(page, "Sign in");
  // The error marks the end of the attempt. An empty list of requests would prove nothing before
  // that.
  await page.getByText(/^Network error during sign-in: /).waitFor();
  expect(other.requests).toEqual([]);
});

test("signs in with Microsoft and Google, and shows no error for a closed popup", async () => {
  await playMicrosoft();
  await playGoogle();
  const page = await open(withService);
  await page.getByText("Other sign-in options").click();

  // A blocked popup makes window.open return null. The real function is kept on the window,
  // because the next evaluate call can't see variables of this one.
  await page.evaluate(() => Object.assign(window, { realOpen: window.open, open: () => null }));
  await press(page, "Continue with Microsoft");
  await page.getByText("Your browser blocked the sign-in window.").waitFor();
  await page.evaluate(() => Object.assign(window, { open: Reflect.get(window, "realOpen") }));

  // Read when the popup asks for authorization, so it has to be set before the click.
  answerOfMicrosoft = "declined";
  await press(page, "Continue with Microsoft");
  await page.getByRole("button", { name: "Continue with Microsoft" }).waitFor();
  // count doesn't wait. The button has its usual label again by now, so an error would already be
  // visible.
  expect(await page.getByRole("alert").count()).toBe(0);

  answerOfMicrosoft = "none";
  // Listening and clicking start together, because the popup may open before the click returns.
  const [closed] = await Promise.all([
    context.waitForEvent("page"),
    press(page, "Continue with Microsoft"),
  ]);
  await closed.close();
  await page.bringToFront();
  await page.getByRole("button", { name: "Continue with Microsoft" }).waitFor();

  // Only now the first attempt ends. It must not affect the second one.
  const [again] = await Promise.all([
    context.waitForEvent("page"),
    press(page, "Continue with Microsoft"),
  ]);
  await again.getByText("Who?").waitFor();
  expect(await page.getByRole("button", { name: "Opening Microsoft…" }).count()).toBe(1);
  await again.close();
  await page.bringToFront();
  await page.getByRole("button", { name: "Continue with Microsoft" }).waitFor();
  expect(await page.getByRole("alert").count()).toBe(0);

  answerOfMicrosoft = "signed in";
  await press(page, "Continue with Microsoft");
  await page.getByRole("textbox", { name: "The work" }).waitFor();
  expect(service.requests.at(-1)?.path ?? "").toMatch(/credits|exchange/);

  await press(page, "ada");
  await page.getByRole("menuitem", { name: "Sign out" }).click();
  await signInWithGoogle(page);
  await page.getByRole("textbox", { name: "The work" }).waitFor();
  const sent = service.requests.filter(({ path }) => path.endsWith("/exchange"));
  // Microsoft's sign-in hands on an access token, Google's an ID token. The list is complete, so
  // the blocked, declined and closed attempts sent nothing.
  expect(sent.map(({ body }) => body)).toEqual([
    { access_token: "microsoft-token", auto_provision: true },
    { id_token: "google-credential", auto_provision: true },
  ]);
});

let answerOfMicrosoft: "none" | "declined" | "signed in" = "none";

/** Answers requests to Microsoft's real address, in the popup too. */
async function playMicrosoft(): Promise<void> {
  // Kept from the authorization request for the token request, since OpenID Connect wants the ID
  // token to repeat it.
  let nonce = "";
  const base64 = (value: object) => Buffer.from(JSON.stringify(value)).toString("base64url");
  await context.route("https://login.microsoftonline.com/**", async (route) => {
    const request = route.request();
    const url = new URL(request.url());
    // The page fetches the token from another origin, so the browser withholds the answer without
    // these headers.
    const headers = { "access-control-allow-origin": "*", "access-control-allow-headers": "*" };
    if (url.pathname.endsWith("/authorize")) {
      nonce = url.searchParams.get("nonce") ?? "";
      if (answerOfMicrosoft === "none") {
        return route.fulfill({ contentType: "text/html", body: "Who?" });
      }
      const answer = new URLSearchParams({
        ...(answerOfMicrosoft === "declined"
          ? { error: "access_denied", error_description: "The user has denied access." }
          : { code: "code-1", client_info: base64({ uid: "u", utid: "t" }) }),
        state: url.searchParams.get("state") ?? "",
      });
      // The answer travels in the fragment, which browsers don't send to the server of the page.
      const location = `${url.searchParams.get("redirect_uri")}#${answer}`;
      return route.fulfill({ status: 302, headers: { location } });
    }
    if (url.pathname.endsWith("/token")) {
      // The audience equals the client ID that the page is built with, and the expiry is in
      // seconds, one hour ahead.
      const claims = {
        aud: "microsoft-client",
        iss: "https://login.microsoftonline.com/t/v2.0",
        exp: Date.now() / 1000 + 3600,
        nonce,
        oid: "u",
        tid: "t",
        sub: "u",
        preferred_username: "ada@example.com",
      };
      return route.fulfill({
        headers,
        json: {
          token_type: "Bearer",
          scope: "User.Read",
          expires_in: 3600,
          access_token: "microsoft-token",
          id_token: `${base64({ alg: "none" })}.${base64(claims)}.x`,
          client_info: base64({ uid: "u", utid: "t" }),
        },
      });
    }
    // Whatever else the page asks of this host ends here and doesn't reach the network.
    return route.fulfill({ status: 404, headers });
  });
}

/** Named by the credentials that Google gives from the next load of the page on. */
let googleAddress = "";

async function playGoogle(): Promise<void> {
  // The variable outlives a test, so an address from an earlier one is dropped first.
  googleAddress = "";
  await context.route("https://accounts.google.com/gsi/client", (route) => {
    // Built when the script is requested. A change of googleAddress has no effect on a button that
    // is already loaded.
    const claims = Buffer.from(JSON.stringify({ email: googleAddress })).toString("base64url");
    const credential = googleAddress ? `e30.${claims}.x` : "google-credential";
    return route.fulfill({ contentType: "text/javascript", body: googleButton(credential) });
  });
}

/**
 * Expects a form whose other options are still folded away, as after an expiry or a sign-out.
 */
async function signInWithGoogle(page: Page): Promise<void> {
  await page.getByText("Other sign-in options").click();
  await press(page, "Continue with Google");
}

/** Replaces Google's script. Its button signs in immediately. */
const googleButton = (credential: string) => `
  let options;
  window.google = { accounts: { id: {
    initialize: (given) => { options = given; },
    renderButton(place) {
      const button = document.createElement("button");
      button.type = "button";
      button.textContent = "Continue with Google";
      button.onclick = () => options.callback({ credential: "${credential}" });
      place.append(button);
    },
  } } };
`;

test("lists the tasks of another tab, and signs out in both", async () => {
  const first = await open(withService);
  await signIn(first);
  // Some providers don't return an e-mail address.
  await first.evaluate(() => localStorage.removeItem("corvane.webEmail"));
  const second = await open(withService);
  await writeTask(first, "One");
  await writeTask(second, "Two");
  for (const page of [first, second]) {
    // A tab learns of the other's task a moment later, hence the polling. The newest task comes
    // first.
    await expect.poll(() => recentTasks(page)).toEqual(["Two", "One"]);
  }
  await press(first, "ada");
  await first.getByRole("menuitem", { name: "Sign out" }).click();
  await first.getByText("Sign out and remove 2 tasks?").waitFor();
  await press(first, "Sign out");
  for (const page of [first, second]) await page.getByText("Sign in to Ostrand").waitFor();

  await signIn(second, "bob@example.com");
  expect(await recentTasks(second)).toEqual([]);
});

test("keeps the current work when an answer for an earlier session arrives", async () => {
  const first = await open(withService);
  const second = await open(withService);
  // Catches the first login and lets later ones pass, so the second tab can sign in meanwhile.
  // That is why arrived is awaited before it does.
  const login = service.hold("/v1/auth/login");
  await first.getByLabel("Email").fill("ada@example.com");
  await first.getByLabel("Password").fill(service.password);
  await press(first, "Sign in");
  await login.arrived;
  await signIn(second, "bob@example.com");
  await writeTask(second, "Bob's task");
  const answered = first.waitForResponse(/login/);
  login.release();
  await (await answered).finished();
  // Ignoring the late answer leaves no visible sign to wait for, so the page just gets some time
  // to do the wrong thing.
  await first.waitForTimeout(300);
  expect(await recentTasks(first)).toEqual(["Bob's task"]);
  await first.getByRole("button", { name: "bob", exact: true }).waitFor();
});

test("shows nothing of a signed-out account when the browser restores a page", async () => {
  const page = await open(withService);
  await signIn(page);
  await page.getByRole("textbox", { name: "The work" }).fill("Half a sen");
  // Writing to localStorage sends no storage event to the tab that writes. The page therefore
  // learns of the new account only from pageshow, like one that was frozen during the change.
  await page.evaluate(() => {
    localStorage.setItem("corvane.webEmail", "bob@example.com");
    localStorage.setItem("corvane.web.cleared", "later");
    dispatchEvent(new PageTransitionEvent("pageshow", { persisted: true }));
  });
  await page.getByRole("button", { name: "bob" }).waitFor();
  expect(await page.getByRole("textbox", { name: "The work" }).inputValue()).toBe("");
});
