/*
 * Tests the rules for a git name and email on their own, then the HTML page that carries them,
 * then the window with a fake desktop in place of real dialogs.
 */
import { expect, it } from "vitest";
import { createFakeDesktop } from "../platform/testing/fakeDesktop.js";
import {
  checkGitIdentity,
  gitIdentityProblem,
  gitIdentityPromptHtml,
  whatIsMissing,
} from "./gitIdentityPrompt.js";
import { askGitIdentityInWindow } from "./gitIdentityWindow.js";

const EMAIL = "ana@example.com";

it.each([
  ["Ana", EMAIL, null],
  [" .,'\"\\ ", EMAIL, "Enter your name."],
  ["x".repeat(100), EMAIL, null],
  ["x".repeat(101), EMAIL, "Use a name of 100 characters or fewer."],
  ["Ana\tB", EMAIL, "Enter a name without < or > in it."],
  ["Ana\t", EMAIL, null],
  ["Ana", " ", "Enter your email address."],
  ["Ana", `${"x".repeat(250)}@b.c`, null],
  ["Ana", `${"x".repeat(251)}@b.c`, "Use an email address of 254 characters or fewer."],
  ["Ana", "ana@a@b", "Enter an email address such as name@example.com."],
  ["Ana", "ana", "Enter an email address such as name@example.com."],
])("%j with %j: %s", (name, email, problem) => {
  expect(gitIdentityProblem(name, email)).toBe(problem);
});

it("accepts only a name and an email as an answer", () => {
  expect(checkGitIdentity({ name: " Ana ", email: ` ${EMAIL} ` })).toEqual({
    name: "Ana",
    email: EMAIL,
  });
  expect([null, "Ana", { name: "Ana", email: 1 }, []].map(checkGitIdentity)).toEqual([
    null,
    null,
    null,
    null,
  ]);
});

it("shows a path and a name as they are written", () => {
  const ask = { repository: "/a<b>&", name: '"><script>', email: "" };
  const html = gitIdentityPromptHtml(ask, { dark: false });
  expect(html).toContain("/a&#60;b&#62;&#38;");
  // The one match is the page's own script element; the one in the name was escaped.
  expect(html.match(/<script>/g)).toHaveLength(1);
  expect(whatIsMissing(ask)).toBe("and no email is set for git on this computer yet.");
});

it("validates the window's answer again, and a closed window gives none", async () => {
  const { dialogs, answers, prompts } = createFakeDesktop();
  const ask = () =>
    askGitIdentityInWindow(dialogs, { repository: "/r", name: "", email: "" }, { dark: true });
  // Three answers serve four questions, so the last window closes without one.
  answers.prompts.push({ name: "Ana", email: EMAIL }, { name: "", email: EMAIL }, "nonsense");
  expect([await ask(), await ask(), await ask(), await ask()]).toEqual([
    { name: "Ana", email: EMAIL },
    null,
    null,
    null,
  ]);
  expect(prompts).toHaveLength(4);
});
