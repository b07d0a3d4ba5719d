/*
 * Holds the rules for a git name and email, checks values against them, and builds the dialog page
 * that asks for both. The rules object and the source text of two functions are written into the
 * page's script, so the form applies the same checks before it settles its answer. That answer is
 * a promise on the page's `window`, which the main process reads through an expression and passes
 * to `checkGitIdentity` again, since a page can return anything.
 */
import { escapeHtml } from "../../common/lib/html.js";
import { isJsonObject } from "../../common/lib/json.js";
import type { GitIdentity, GitIdentityAsk } from "../../common/repository/repository.js";
import { MAKE_REPOSITORY_ACTION } from "../../common/repository/repositoryProblemCopy.js";
import { dialogPage } from "../platform/browser/dialogLook.js";

/**
 * Asks for the name and email of a first commit. The page of the dialog and the main process apply
 * the same rules.
 */

export const GIT_IDENTITY_TITLE = "Your name and email for git";
/** The expression with which the main process reads the page's answer, a promise. */
export const GIT_IDENTITY_ANSWER = "window.ostrandGitIdentity";

/**
 * Both limits count UTF-16 units of the trimmed value, and the page's fields also get them as
 * `maxlength`.
 */
const NAME_MAX = 100;
const EMAIL_MAX = 254;

/**
 * The rules are passed to the page as data, so that one function can check the values on both
 * sides.
 */
const RULES = {
  /** Characters that git would remove or refuse. */
  forbidden: "[<>\\u0000-\\u001f\\u007f]",
  /** Git refuses a name that consists only of these characters. */
  nameHasText: "[^\\s.,:;\"'\\\\]",
  emailShape: "^[^\\s@<>]+@[^\\s@<>]+$",
  nameMax: NAME_MAX,
  emailMax: EMAIL_MAX,
  messages: {
    noName: "Enter your name.",
    nameTooLong: `Use a name of ${NAME_MAX} characters or fewer.`,
    nameForbidden: "Enter a name without < or > in it.",
    noEmail: "Enter your email address.",
    emailTooLong: `Use an email address of ${EMAIL_MAX} characters or fewer.`,
    emailShape: "Enter an email address such as name@example.com.",
  },
};

/** Why git can't use the name or email, or null. */
export function gitIdentityProblem(name: string, email: string): string | null {
  return firstProblem(RULES, name.trim(), email.trim())?.message ?? null;
}

/**
 * `field` equals the `name` attribute of the input concerned, by which the page finds where to
 * show the message.
 */
interface FieldProblem {
  field: "name" | "email";
  message: string;
}

/** Also runs in the page, so it may use nothing but its arguments. */
function firstProblem(rules: typeof RULES, name: string, email: string): FieldProblem | null {
  const { messages } = rules;
  const ofName = (message: string) => ({ field: "name", message }) as const;
  const ofEmail = (message: string) => ({ field: "email", message }) as const;
  const forbidden = new RegExp(rules.forbidden);
  // The checks end at the first problem, the name's before the email's. One character outside the
  // listed ones is enough here: `.` fails and `J.` passes. An empty name fails too.
  if (!new RegExp(rules.nameHasText).test(name)) return ofName(messages.noName);
  if (name.length > rules.nameMax) return ofName(messages.nameTooLong);
  if (forbidden.test(name)) return ofName(messages.nameForbidden);
  if (email === "") return ofEmail(messages.noEmail);
  if (email.length > rules.emailMax) return ofEmail(messages.emailTooLong);
  // The shape alone would let through control characters that aren't white space, such as U+0001.
  // It allows one @ with text on both sides, so `ana@a@b` fails.
  const hasShape = !forbidden.test(email) && new RegExp(rules.emailShape).test(email);
  return hasShape ? null : ofEmail(messages.emailShape);
}

/** Validates an answer from a page or another caller. Null when git couldn't use it. */
export function checkGitIdentity(raw: unknown): GitIdentity | null {
  if (!isJsonObject(raw)) return null;
  const { name, email } = raw;
  if (typeof name !== "string" || typeof email !== "string") return null;
  if (gitIdentityProblem(name, email) !== null) return null;
  return { name: name.trim(), email: email.trim() };
}

export function whatIsMissing({ name, email }: Pick<GitIdentityAsk, "name" | "email">): string {
  const [hasName, hasEmail] = [name.trim() !== "", email.trim() !== ""];
  // This only tells blank values from others and doesn't apply the rules; two filled values are
  // taken as ones that git refused.
  if (hasName && hasEmail) return "and git can't use the ones set on this computer.";
  if (hasName) return "and no email is set for git on this computer yet.";
  if (hasEmail) return "and no name is set for git on this computer yet.";
  return "and neither is set for git on this computer yet.";
}

/** The complete page, which loads nothing else. */
export function gitIdentityPromptHtml(ask: GitIdentityAsk, { dark }: { dark: boolean }): string {
  // Escaped so that no value can end the script element.
  const rules = JSON.stringify(RULES).replaceAll("<", "\\u003c");
  return dialogPage({
    title: GIT_IDENTITY_TITLE,
    theme: dark ? "dark" : "light",
    style: STYLE,
    body: `
<form novalidate>
  <h1>Git needs your name and email</h1>
  <p class="why">Git puts a name and email on every commit, ${escapeHtml(whatIsMissing(ask))} The first commit in <span class="measured">${escapeHtml(ask.repository)}</span> will carry them.</p>
  <p class="dim">What you enter is saved in this repository's own git settings, nowhere else. Anyone who can see its history can see the name and email on its commits, including on GitHub if you push it there.</p>
  <label>Your name
    <input name="name" type="text" autocomplete="name" maxlength="${NAME_MAX}" value="${escapeHtml(ask.name.trim())}" aria-describedby="name-problem"></label>
  <p class="problem" id="name-problem" role="alert"></p>
  <label>Your email
    <input name="email" type="email" autocomplete="email" maxlength="${EMAIL_MAX}" value="${escapeHtml(ask.email.trim())}" aria-describedby="email-problem"></label>
  <p class="problem" id="email-problem" role="alert"></p>
  <div class="buttons">
    <button type="button">Cancel</button>
    <button class="primary">${MAKE_REPOSITORY_ACTION}</button>
  </div>
</form>`,
    script: `(${answerByForm})(${rules}, ${firstProblem});`,
  });
}

/**
 * Runs only in the page, where its source text is called with the rules and the check as
 * arguments. It can use those and the browser's globals, but no constant or import of this module,
 * which the page lacks.
 */
function answerByForm(rules: typeof RULES, problemOf: typeof firstProblem): void {
  const written = (field: string) =>
    document.querySelector<HTMLInputElement>(`[name=${field}]`)?.value.trim() ?? "";
  // Settles once, with the first valid submit, Cancel or Escape; later ones change nothing.
  const answer = new Promise<GitIdentity | null>((resolve) => {
    document.querySelector("form")?.addEventListener("submit", (event) => {
      // Without this the browser would send the form and load the page anew.
      event.preventDefault();
      const [name, email] = [written("name"), written("email")];
      const problem = problemOf(rules, name, email);
      // Goes through both fields each time, so that a message from an earlier attempt disappears
      // once its field is right.
      for (const input of document.querySelectorAll("input")) {
        const isWrong = input.name === problem?.field;
        const line = document.getElementById(`${input.name}-problem`);
        if (line) line.textContent = isWrong ? problem.message : "";
        input.ariaInvalid = String(isWrong);
        if (isWrong) input.focus();
      }
      if (problem === null) resolve({ name, email });
    });
    document.querySelector("[type=button]")?.addEventListener("click", () => resolve(null));
    addEventListener("keydown", (event) => {
      // During text composition, Escape belongs to the input method and mustn't close the dialog.
      if (event.key === "Escape" && !event.isComposing) resolve(null);
    });
  });
  const first = written("name") === "" ? "name" : "email";
  document.querySelector<HTMLInputElement>(`[name=${first}]`)?.focus();
  // The property must have the name that `GIT_IDENTITY_ANSWER` reads; it's written out because the
  // constant doesn't exist in the page.
  Object.assign(window, { ostrandGitIdentity: answer });
}

/**
 * `.why` alone may shrink, since its class outweighs `form > *`. The minimum height of `.problem`
 * keeps room for a message, so that the fields don't move when a one-line message appears.
 */
const STYLE = `
form { display: flex; flex-direction: column; max-height: calc(100vh - 48px); }
form > * { flex: none; }
h1 { margin-bottom: 8px; }
p { margin: 0; }
/* A very long path scrolls, so that the fields and buttons stay in sight. */
.why { flex: 0 1 auto; margin-bottom: 10px; overflow-y: auto; overflow-wrap: anywhere; }
.dim { color: var(--text-muted); font-size: 12px; }
label { display: block; margin-top: 12px; font-weight: 500; }
input { display: block; width: 100%; margin-top: 4px; font-weight: 400; }
.problem { min-height: 18px; margin-top: 4px; color: var(--alarm); font-size: 12px; }
.problem:not(:empty)::before {
  content: ""; display: inline-block; width: 9px; height: 9px; margin-right: 8px;
  background: currentColor; clip-path: polygon(50% 0, 100% 100%, 0 100%);
}
.buttons { margin-top: 12px; }
`;
