/*
 * Sends requests through a fake desktop to the source handlers and compares answers, dialogs and
 * files. Each test gets a new folder on disk, a new desktop and a new shell, and the folder is
 * removed afterwards. Answers to dialogs are queued before the request that opens them, and the
 * desktop records the pickers and message boxes it was asked to show. The shell object is shared
 * with the handlers, so tests can set its members beforehand and read what a handler has stored.
 */
import { mkdirSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { createFakeDesktop, type FakeDesktop } from "../../platform/testing/fakeDesktop.js";
import {
  makeTestFolder,
  repositoryAt,
  type TestFolder,
  type TestRepository,
} from "../../repository/testing/testRepository.js";
import { openWindowStateStore } from "../windowState.js";
import { registerRequestChannels } from "./requestHandlers.js";
import { sourceHandlers } from "./sourceHandlers.js";

let folder: TestFolder;
let shop: TestRepository;
let desktop: FakeDesktop;
let shell: Parameters<typeof sourceHandlers>[0];

beforeEach(async () => {
  // With useConfigOnly, git doesn't derive a name or email from the machine. A commit therefore
  // needs an identity that was given explicitly.
  folder = makeTestFolder("[user]\nuseConfigOnly = true\n");
  shop = repositoryAt(path.join(folder.path, "shop"));
  // The folder is created without running git in it, so it starts as a plain folder. Tests that
  // need a repository set one up themselves.
  mkdirSync(shop.top);
  desktop = createFakeDesktop();
  const windowState = openWindowStateStore(path.join(folder.path, "window-state.json"));
  // The handlers keep a reference to this object, which is why assignments in a test reach them.
  shell = { desktop, windowState, lastAttachedSourceTarget: null, lastConnectedBoardFolder: null };
  registerRequestChannels(desktop.channels, sourceHandlers(shell));
  const size = { width: 1, height: 1, minimumWidth: 1, minimumHeight: 1 };
  await desktop.windows.open({ title: "", background: "", ...size });
});
afterEach(() => folder.remove());

describe("picking a source", () => {
  it("makes a plain folder a repository on the way, with the name that was asked for", async () => {
    // Three files with different fates: the listing of HEAD below must contain "a" but neither the
    // .env file nor the content of node_modules.
    shop.write({ ".env": "KEY=1", "node_modules/x": "", a: "" });
    desktop.answers.paths.push(shop.top);
    // Two message boxes appear in turn. The first 0 presses "Make this a repository", the second
    // presses "OK" on the confirmation.
    desktop.answers.buttons.push(0, 0);
    desktop.answers.prompts.push({ name: "Ana", email: "ana@example.com" });
    expect(await desktop.request("board:pickSourceTarget", [{ kind: "repo" }])).toBe(shop.top);
    expect(shell.lastAttachedSourceTarget).toBe(shop.top);
    // The author must be the one typed into the prompt, which shows that the answer reached the
    // commit.
    expect(shop.git("log", "--format=%an %ae")).toBe("Ana ana@example.com");
    expect(shop.git("ls-tree", "-r", "--name-only", "HEAD")).toBe("a");
    expect(desktop.messageBoxes.map((box) => [box.title, box.message, box.buttons])).toEqual([
      [
        "Choose a repository",
        "This folder isn't a git repository yet",
        ["Make this a repository", "Choose another folder", "Cancel"],
      ],
      ["Choose a repository", "This folder is now a repository", ["OK"]],
    ]);
  });

  it("says before the first commit that the board lies in the folder", async () => {
    // The board folder isn't created on disk; its path below the shop folder is enough for the
    // warning.
    shell.lastConnectedBoardFolder = path.join(shop.top, "board");
    desktop.answers.paths.push(shop.top);
    await desktop.request("board:pickSourceTarget", [{ kind: "repo" }]);
    // The s flag lets the dot match line breaks, so the sentence may stand in any line of the
    // detail text.
    expect(desktop.messageBoxes[0]?.detail).toMatch(/^.*Your board lies in this repository, so/ms);
  });

  it("keeps the earlier source when the operator cancels", async () => {
    shell.lastAttachedSourceTarget = "/before";
    // A folder is picked but no button is queued for the question that follows, and the outcome is
    // that of a cancel: null, with the stored source unchanged.
    desktop.answers.paths.push(shop.top);
    expect(await desktop.request("board:pickSourceTarget", [{ kind: "repo" }])).toBeNull();
    expect(shell.lastAttachedSourceTarget).toBe("/before");
  });

  it("takes files for documents, and folders when nothing is said", async () => {
    // No path is queued here, because the test looks at the options given to the picker and not at
    // a result.
    await desktop.request("board:pickSourceTarget", [{ kind: "docs" }]);
    // Without a payload the handler falls back to the kind "folder".
    await desktop.request("board:pickSourceTarget");
    expect(desktop.pickers).toEqual([
      { title: "Choose docs bundle or folder", button: "Use source", allow: "either" },
      { title: "Choose source folder", button: "Use folder", allow: "folders" },
    ]);
  });
});

describe("inspecting a source", () => {
  const inspect = (kind: string | undefined, target?: string) =>
    desktop.request("board:inspectSource", [{ kind, target }]);

  it("tells what a path or an address looks like", async () => {
    // A .git folder with any file in it is enough for the "git repo" signal. No real repository is
    // needed.
    shop.write({ ".git/x": "", "package.json": "", "src/a": "", "n8n/flow.json": "" });
    expect(await inspect("repo", shop.top)).toMatchObject({
      ok: true,
      targetType: "directory",
      message: "Folder exists and is readable.",
      signals: ["git repo", "node app", "src folder"],
      canOpen: true,
    });
    expect(await inspect("automation", path.join(shop.top, "n8n", "flow.json"))).toMatchObject({
      targetType: "file",
      signals: ["automation candidate", "automation naming"],
    });
    // Scheme and host are given in mixed case, while the message shows the host in lower case.
    expect(await inspect("url", "HTTPS://Example.com/a")).toMatchObject({
      status: "valid",
      message: "example.com is a valid web target.",
    });
    expect(await inspect("url", "http://")).toMatchObject({
      ok: false,
      message: "URL is not valid.",
    });
    expect(await inspect("repo", "/none")).toMatchObject({ status: "missing", target: "/none" });
    // Without a kind the handler asks for "none", and the result has an empty target although "/x"
    // was sent.
    expect(await inspect(undefined, "/x")).toMatchObject({ status: "unchecked", target: "" });
    // A blank target is refused by the handler itself before anything is inspected.
    await expect(inspect("repo", " ")).rejects.toThrow("target must be a non-empty string");
  });
});

it("proposes checks without writing, and writes only at an absolute path", async () => {
  // One go.mod file leads to two proposed checks. That existingPresent is false afterwards fits a
  // proposal that wrote nothing.
  shop.write({ "go.mod": "" });
  expect(
    await desktop.request("board:generateVerifyConfig", [{ workspacePath: shop.top }]),
  ).toMatchObject({ detectedScripts: ["go vet", "go test"], existingPresent: false });
  await expect(
    desktop.request("board:writeVerifyConfig", [{ workspacePath: "shop" }]),
  ).rejects.toThrow("writeVerifyConfig: workspacePath must be an absolute path");
  // The text "true" is not the boolean true, so it doesn't permit overwriting. The first write
  // finds no file and succeeds; the second leaves the existing file alone.
  const write = { workspacePath: shop.top, overwrite: "true" };
  expect(await desktop.request("board:writeVerifyConfig", [write])).toMatchObject({
    written: true,
  });
  expect(await desktop.request("board:writeVerifyConfig", [write])).toMatchObject({
    written: false,
  });
});

it("tells whether the board and a repository lie in one another", async () => {
  shop.git("init", "--quiet");
  for (const name of ["src", "board/code"])
    mkdirSync(path.join(shop.top, name), { recursive: true });
  const ask = (repository: string, board: string) =>
    desktop.request("board:boardInRepository", [
      { path: path.join(shop.top, repository), boardFolderPath: path.join(shop.top, board) },
    ]);
  // The folder src is no repository itself but lies in the one at the top, and that one holds the
  // board.
  expect(await ask("src", "board")).toBe("holds");
  // The top repository holds the board here too, but a folder inside the board is reported as
  // "inside".
  expect(await ask("board/code", "board")).toBe("inside");
  // The board path leads to a sibling of the repository, so neither contains the other.
  expect(await ask(".", "../board")).toBeNull();
});
