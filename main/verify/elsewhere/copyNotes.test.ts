/*
 * Runs small Node.js scripts as checks in copies of a repository and asserts which notes and hints
 * their results carry. One test starts HTTP servers with different working folders, lets the check
 * fetch from them, and expects a note just for the operator's folder and for another copy. The
 * other test adds a submodule and expects a passed check to mention its empty folder until it is
 * filled. Both work on `folder` and `shop`, which are made anew before each test.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import path from "node:path";
import { afterEach, beforeEach, expect, it, onTestFinished } from "vitest";
import { prepareWorkspace } from "../../copies/agentBridge.js";
import {
  makeTestFolder,
  makeTestRepository,
  type TestFolder,
  type TestRepository,
} from "../../repository/testing/testRepository.js";
import { runCheck } from "../checkRunner.js";
import { withCopyNotes } from "./copyNotes.js";

let folder: TestFolder;
let shop: TestRepository;
beforeEach(() => {
  folder = makeTestFolder();
  shop = makeTestRepository(path.join(folder.path, "shop"), { "page/index.html": "" });
});
afterEach(() => folder.remove());

const copyOf = async (task: string) => (await prepareWorkspace(shop.top, "codex", task)).workspace;

/**
 * The script decides the verdict: an empty one exits with 0 and passes, while `process.exit(1)`
 * makes the check fail.
 */
const check = (copy: string, script: string) =>
  withCopyNotes(copy, () =>
    runCheck(copy, {
      name: "e2e",
      command: [process.execPath, "--eval", script],
      timeoutMs: 20_000,
      env: null,
    }),
  );

/** A port that a project could name, perhaps in use. */
const NAMED = "20000 + Math.floor(Math.random() * 10000)";

/** Returns the port. */
async function serveIn(place: string, host?: string, port = NAMED): Promise<number> {
  // The port is inserted as code, so a random one is drawn again each time `listen` runs after an
  // error, such as a port in use. Without a host, the template writes the word `undefined`, and
  // the server listens on all addresses.
  const script = `const server = require("node:http").createServer((_, answer) => answer.end());
    const listen = () => server.listen(${port}, ${JSON.stringify(host)});
    server.on("error", listen).on("listening", () => console.log(server.address().port));
    listen();`;
  // The working folder is what ties a server to the operator, to a copy or to neither, since the
  // script itself doesn't mention it.
  const server = spawn(process.execPath, ["--eval", script], { cwd: place });
  onTestFinished(() => void server.kill());
  // `once` resolves to an array with one chunk. As a text that is, for example, "23456\n", which
  // `Number` reads as 23456.
  return Number(await once(server.stdout, "data"));
}

it.runIf(process.platform === "linux")(
  "says that a check may have seen the page of the operator's folder or of another copy",
  async () => {
    const [copy, other] = [await copyOf("TASK-1"), await copyOf("TASK-2")];
    const own = await serveIn(path.join(shop.top, "page"), "127.0.0.1");
    const others = await serveIn(other);
    const harmless = [await serveIn(copy), await serveIn(folder.path)];
    // Only the other copy's own tests know such a port.
    harmless.push(await serveIn(other, undefined, "0"));
    const open = (...ports: number[]) =>
      ports.map((port) => `await fetch("http://127.0.0.1:${port}");`).join("");
    const asked = (script: string) => check(copy, `(async () => { ${script} })()`);

    // A page that the operator has open waits for changes all the time.
    const page = await fetch(`http://127.0.0.1:${own}`);
    await page.text();
    // The test itself is connected to `own` here, but the check isn't, so that port mustn't lead
    // to a note either.
    expect(await asked(open(...harmless))).not.toHaveProperty("inputNotes");

    const usedOwn = `while the checks ran, somebody used port ${own}, where a server`;
    const passed = await asked(open(own));
    expect(passed).toMatchObject({ kind: "pass", inputNotes: [expect.stringContaining(usedOwn)] });
    expect(passed.hint).toContain(`Before you accept this work: ${usedOwn}`);
    expect(await asked(`${open(others)} process.exit(1)`)).toMatchObject({
      kind: "fail",
      inputNotes: [expect.stringContaining(`used port ${others},`)],
      hint: expect.stringContaining(`used port ${others},`),
    });
  },
);

it("says which submodules a passed check had to do without, and how to get them", async () => {
  const theme = makeTestRepository(path.join(folder.path, "theme"), { "page.html": "" });
  // By default, git refuses to clone a submodule from a local path. This allows it for single
  // commands, without changing any configuration.
  const allowed = ["-c", "protocol.file.allow=always"];
  shop.git(...allowed, "submodule", "--quiet", "add", theme.top, "themes/plain");
  shop.commit({});
  const copy = await copyOf("TASK-1");
  expect(await check(copy, "")).toMatchObject({
    kind: "pass",
    inputNotes: [
      `the copy lacks the files of themes/plain, because git leaves submodules empty there. If the checks need them, run “git -C "${copy}" submodule update --init” and check again`,
    ],
  });
  // Once the files are there, the same check in the same copy has to lose its note.
  shop.git(...allowed, "-C", copy, "submodule", "--quiet", "update", "--init");
  expect(await check(copy, "")).not.toHaveProperty("inputNotes");
});
