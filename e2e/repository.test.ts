/*
 * Drives the app through its windows to turn a plain folder into a git repository, then asks git
 * itself what was committed. Before a test, the setup writes the git settings and makes a new
 * project folder, and only then starts the app. A test keeps one request open while it clicks
 * through the windows, and reads the answer to that request last. One test has no identity for
 * commits and must be asked for it; the other has one, and is stopped by a secret file instead.
 */
import { mkdtemp, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { repositoryAt, type TestRepository } from "../main/repository/testing/testRepository.js";
import {
  clickToClose,
  type Machine,
  pickRepository,
  type RunningApp,
  sharedMachine,
} from "./machine.js";

let machine: Machine;
let app: RunningApp;
let project: TestRepository;
let gitSettings: string;

beforeEach(async () => {
  machine = await sharedMachine();
  gitSettings = join(machine.home, ".gitconfig");
  process.env.GIT_CONFIG_GLOBAL = gitSettings;
  // With useConfigOnly, git refuses to guess a name and email from the user and host names. A
  // commit then fails unless an identity is given, so the question has to appear.
  await writeFile(gitSettings, "[user]\nuseConfigOnly = true\n");
  project = repositoryAt(await mkdtemp(join(machine.home, "project-")));
  app = await machine.running();
});

/** Chooses the project's folder as the source repository. Returns the page's answer. */
async function pickProject(): Promise<string | null> {
  // Not awaited here: the answer comes only after the windows are done, and the folder has to be
  // chosen while the request is still open.
  const picked = app.ask("pickSourceTarget", { kind: "repo" });
  await pickRepository(app, project.top);
  return picked;
}

/**
 * Looks the window up by its title on each call, because the flow shows that title several times
 * and an earlier window may be closed.
 */
async function press(label: string): Promise<void> {
  const box = await app.otherPage("Choose a repository");
  await clickToClose(box, label);
}

test("turns an ordinary folder into a repository with one click and one question", async () => {
  project.write({ ".env": "KEY=1", "node_modules/x.js": "", "index.js": "" });
  const picked = pickProject();
  await press("Make this a repository");
  const question = await app.otherPage("Your name and email for git");
  await question.getByLabel("Your name").fill("Ana");
  // Has no @, so the form must stay open and show its hint. The later fill replaces this text.
  await question.getByLabel("Your email").fill("nowhere");
  await question.keyboard.press("Enter");
  await question.getByText("Enter an email address such as name@example.com.").waitFor();
  await question.getByLabel("Your email").fill("ana@example.com");
  // The window may close before the key is released.
  await question.keyboard.press("Enter").catch(() => {});
  await press("OK");
  expect(await picked).toBe(project.top);
  expect(project.git("log", "--format=%an %ae")).toBe("Ana ana@example.com");
  expect(project.git("ls-tree", "-r", "--name-only", "HEAD")).toBe("index.js");
  // The identity typed into the window must not end up in the user's global settings.
  expect(await readFile(gitSettings, "utf8")).toBe("[user]\nuseConfigOnly = true\n");
});

test("names a secret file that the project's own rules include, and finishes with Try again", async () => {
  await writeFile(gitSettings, "[user]\nname = Ana\nemail = ana@example.com\n");
  // The leading ! takes .env back in, against any rule that ignores it.
  project.write({ ".env": "KEY=1", ".gitignore": "!.env\n" });
  const picked = pickProject();
  await press("Make this a repository");
  const refusal = await app.otherPage("Choose a repository");
  await refusal.getByText("The first commit would save .env from").waitFor();
  // Without that rule, .env is left out again, and the commit holds only the now empty .gitignore.
  project.write({ ".gitignore": "" });
  await press("Try again");
  await press("OK");
  expect(await picked).toBe(project.top);
  expect(project.git("ls-tree", "-r", "--name-only", "HEAD")).toBe(".gitignore");
});
