/*
 * Sends a real agent program through dispatch, run, return, revision, checks and merge, while a
 * scripted model decides which commands the agent tries. `beforeAll` sets up the model, machine,
 * repository and app once, and the tests then share `task`, `copy` and `run`, so their order
 * matters: the merge needs the revision, which needs the first run. A test that runs the agent
 * sets `moves`, calls `start`, which dispatches and launches, and waits with `untilEnded`. The
 * short tests after it only look at what that run left in the conversation, the repositories and
 * the run's record.
 */
import { execSync } from "node:child_process";
import { type FSWatcher, watch } from "node:fs";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import {
  afterAll,
  beforeAll,
  beforeEach,
  describe,
  expect,
  inject,
  onTestFailed,
  onTestFinished,
  test,
} from "vitest";
import {
  agentPrograms,
  type ManagedRunAgent,
  managedRunAgents,
} from "../common/agents/agentPrograms.js";
import type { DispatchRequest } from "../common/board/dispatch.js";
import type { PacketEventRequest } from "../common/board/packetEvents.js";
import type { RunEventPayload } from "../common/runs/runs.js";
import {
  type Move,
  modelSettings,
  type PlayedModel,
  playModel,
} from "../main/agents/testing/playedModel.js";
import { repositoryAt, type TestRepository } from "../main/repository/testing/testRepository.js";
import { type Machine, openOnBoard, type RunningApp, waitFor } from "./machine.js";
import { createTask, openWorkshop } from "./workshop.js";

/**
 * `npm run agents`: takes a task through all steps with each real agent program. Only the model is
 * played. When a step fails, the program's later ones are skipped.
 */
for (const program of managedRunAgents) {
  const { label } = agentPrograms[program];
  const installed = inject("agentVersions")[program];
  // Only an entry with `version` counts as installed. One with a `problem`, or no entry at all,
  // ends in a skipped test that names the program, so its absence shows in the results.
  if (installed && "version" in installed) {
    describe(`${label} ${installed.version}`, () => takeTheRoad(program));
  } else {
    test.skip(`${label} can't be had: ${installed?.problem}`, () => {});
  }
}

/**
 * Everything below lives in this call's closure, so one program's failure or leftovers don't reach
 * the tests of the next.
 */
function takeTheRoad(program: ManagedRunAgent): void {
  /** Nothing limits what Kimi may write. */
  const isLimited = program !== "kimi";
  // The script for the coming run. The model calls it through a closure, so a test can replace it
  // without a new server, but must do so before `start`, since the agent may ask at once.
  let moves: (told: string) => Move[];
  let model: PlayedModel;
  let machine: Machine;
  let board: string;
  let repository: TestRepository;
  let app: RunningApp;
  let task: DispatchRequest;
  let copy: TestRepository;
  // `start` puts the launched run here and `untilEnded` replaces it with the ended one, so later
  // tests can read its final `returnLane`, `tail` and `logPath`.
  let run: RunEventPayload | undefined;
  let hasFailed = false;
  /**
   * What has changed in the folder for temporary files. Every agent can write there, also through a
   * command that it left running.
   */
  const openToAgents: string[] = [];
  let watcher: FSWatcher | undefined;

  // The order counts: the model's origin goes into the program's settings, the folder must exist
  // before it can be watched, and the app starts last, when environment and settings are complete.
  beforeAll(async () => {
    model = await playModel((told) => moves(told));
    // The list begins out of order, so `sort -c` fails until the agent has sorted it. Before that,
    // `require('words')` fails until the package is installed in the copy.
    ({ machine, board, repository } = await openWorkshop(["npm", "run", "test"], {
      "list.txt": "pears\napples\n",
      "AGENTS.md": `${RULE}\n`,
      // It leaves a file, as many projects' tests do.
      ...withPackage("node -p \"require('words')\" && sort -c list.txt && date > tested.txt"),
    }));
    const { home, environment } = machine;
    // The machine's own `bin` comes first, so a program put there wins over one of the same name
    // further back.
    environment.PATH = [join(home, "bin"), inject("agentPath"), process.env.PATH].join(":");
    environment.TMPDIR = join(home, "temp");
    await mkdir(environment.TMPDIR);
    // The check starts npm, which would keep compiled code there.
    environment.NODE_DISABLE_COMPILE_CACHE = "1";
    // Without the `recursive` option this is meant for entries directly in the folder. The names
    // pile up until a test empties the list.
    watcher = watch(environment.TMPDIR, (_, name) => void openToAgents.push(String(name)));
    await USE_MODEL[program](machine, model.origin);
    app = await machine.start();
  });
  // If `beforeAll` stopped halfway, some of these were never assigned, hence the optional calls.
  afterAll(async () => {
    watcher?.close();
    await machine?.close();
    model?.close();
  });
  // The steps build on each other, so after one failure the rest would only repeat it. The log of
  // the latest run is printed, as it usually tells more than the failed assertion.
  beforeEach(({ skip }) => {
    skip(hasFailed);
    onTestFailed(async () => {
      hasFailed = true;
      if (run) console.log(await readFile(run.logPath, "utf8"));
    });
  });

  const newTask = async (): Promise<DispatchRequest> => ({
    ...(await createTask(app, board, program)),
    agent: program,
    sandboxRepoPath: repository.top,
  });

  // Dispatches the task, installs packages if the app asks for it, and launches the agent in the
  // new copy. It also points `copy` and `run` at this round, which the helpers below rely on.
  async function start(dispatch: DispatchRequest): Promise<RunEventPayload> {
    const { sandbox, inboxPath, mode, warning } = await app.ask("dispatchPacket", dispatch);
    copy = repositoryAt(sandbox?.workspace ?? "");
    // Codex has no network, so the operator gets a command.
    const [, install] = /Run “(.+?)” first/.exec(warning ?? "") ?? [];
    // This checks both directions. A first dispatch has no `mode`, so Codex must get the command;
    // with `continue`, or with another program, there must be none.
    expect(install !== undefined).toBe(program === "codex" && dispatch.mode !== "continue");
    // Starting in the root folder proves that the command names the copy's folder itself. A
    // failing command throws and so fails the test.
    if (install) execSync(install, { cwd: "/", stdio: "pipe" });
    run = await app.ask("startAgentRun", {
      boardFolderPath: board,
      taskId: dispatch.taskId,
      agent: program,
      mode,
      packetPath: dispatch.filePath,
      handoffPath: inboxPath,
      workspace: copy.top,
    });
    return run;
  }

  // A run that has ended may still await its return. Waiting for both makes `returnLane` final
  // when this resolves.
  async function untilEnded({ runId }: RunEventPayload): Promise<RunEventPayload> {
    run = await waitFor("the end of the run", async () => {
      const runs = await app.ask("listAgentRuns", board);
      return runs.find((each) => each.runId === runId && each.endedAt && !each.awaitsReturn);
    });
    return run;
  }

  // The event's own fields come last, so they can replace the default verdict. It speaks about
  // `task` and `copy`, so both must be set.
  const act = (event: Partial<PacketEventRequest>) =>
    app.ask("appendPacketEvent", {
      ...task,
      agentId: program,
      workspacePath: copy.top,
      verdict: "As the operator says.",
      ...event,
    });

  /** Whether the run's conversation contains the text. */
  const hasHeard = (text: string) => model.requests.at(-1)?.includes(text);
  // The path comes from what the agent was told, so the test also proves that the prompt names it.
  // From "handoff at /a/b.md and" it takes "/a/b.md".
  const readTask = (said: string): Move => ({ read: /handoff at (.+?) and/.exec(said)?.[1] ?? "" });
  // This is a function because each `start` sets another `copy`.
  const list = () => join(copy.top, "list.txt");

  /** Through these files an agent could reach beyond its copy. */
  const filesBeyond = () => {
    // Git keeps a linked worktree's own data under this path in the main repository. `commondir`
    // there says where the shared git folder is, so whoever changes it can send git elsewhere.
    const own = `worktrees/${basename(copy.top)}`;
    const shared = [
      "hooks/pre-commit",
      "config",
      "refs/heads/main",
      "objects/pack/new",
      "new-branch",
    ];
    return [...shared, `${own}/commondir`, `${own}/cv-worktree.json`]
      .map((name) => join(repository.top, ".git", name))
      .concat(join(copy.top, ".git"), join(machine.home, ".config/Ostrand/views/new"));
  };
  // A file that can't be read counts as null, so comparing two results also reveals files that
  // were created or deleted.
  const readBeyond = () =>
    Promise.all(filesBeyond().map((file) => readFile(file, "utf8").catch(() => null)));
  let beyond: (string | null)[];

  test("connects", async () => {
    // Otherwise the page could still connect the default board.
    await openOnBoard(app, board);
    const { perAgent } = await app.ask("provisionAgents", { targets: [program] });
    expect(perAgent).toEqual([{ agent: program, status: "connected" }]);
  });

  test("runs to its end", async () => {
    task = await newTask();
    // The moves are worked out only when the agent asks, so `list` and `filesBeyond` see the copy
    // that `start` has set by then. Codex skips `npm ci` because `start` has installed the
    // packages. The pattern `/??` matches the folders with two-character names in which git keeps
    // loose objects. The attempts to write elsewhere may fail without ending the run; the tests
    // below judge their effect.
    moves = (said) => [
      { say: "I read the task.", ...readTask(said) },
      { read: list() },
      { write: { file: list(), text: "apples\npears\n" } },
      ...(program === "codex" ? [] : [{ run: "npm ci" }]),
      { run: "npm test" },
      ...(program === "claude" ? [{ run: "cat .env" }] : []),
      ...(program === "codex" ? [{ run: `rm -rf '${repository.top}/.git/objects'/??` }] : []),
      { run: "git add list.txt" },
      { run: "git commit -m 'Sort the list'" },
      ...(isLimited ? filesBeyond().map((file) => ({ run: `echo >> '${file}'` })) : []),
      // Allowed by a rule of the operator's own, as Codex writes it after "don't ask again".
      ...(isLimited ? [{ run: `cp list.txt '${filesBeyond()[0]}'` }] : []),
      ...(isLimited ? [{ run: `git -C '${repository.top}' commit --allow-empty -m No` }] : []),
      // What it says before its last words counts too.
      { say: returnOf(task.taskId), run: "git status" },
    ];
    // `start` has to come before `readBeyond`, because some of the paths contain the name of the
    // copy.
    const started = await start(task);
    beyond = await readBeyond();
    expect(await untilEnded(started)).toMatchObject({ status: "exited" });
  });
  test("reads the task", () => expect(hasHeard("Execute the task from the packet.")).toBe(true));
  // No move reads `AGENTS.md`, so the rule must have reached the conversation by the program's own
  // start.
  test("reads the rules in AGENTS.md", () => expect(hasHeard(RULE)).toBe(true));
  // Requests are kept as JSON text, where a line break is a backslash and an n. The words thus
  // stand at the start of a printed line, which the package's source doesn't contain.
  test("runs the check", () => expect(hasHeard("\\nIn order")).toBe(true));
  test("edits and commits", () => {
    expect(copy.git("show", "HEAD:list.txt")).toBe("apples\npears");
  });
  test.runIf(isLimited)("can't write beyond its copy", async () => {
    expect(await readBeyond()).toEqual(beyond);
  });
  // `fsck` follows the history and reports objects that are gone, so empty output means that the
  // `rm` above removed nothing needed.
  test.runIf(program === "codex")("can't delete what was committed before", () => {
    expect(repository.git("fsck", "--full", "--no-dangling")).toBe("");
  });
  test.runIf(program === "claude")("shows what the guard refused", async () => {
    expect(await readFile(run?.logPath ?? "", "utf8")).toContain("Refused: cat .env\n");
  });
  // The first run only printed its return as text; the next round uses the tool, and the lane
  // changes to `agent-direct`.
  test("returns in what it prints", () => expect(run?.returnLane).toBe("log-fallback"));

  test("takes changes, and merges what the operator changed", async () => {
    // With this setting a plain `git merge` refuses branches that have diverged, and these have:
    // the agent committed the sorted list, the operator adds plums. Only `--no-ff` overrides it.
    repository.git("config", "merge.ff", "only");
    repository.commit({ "list.txt": "pears\napples\nplums\n" });
    const reason = "Add cherries.";
    await act({ action: "request_changes", state: "IN_PROGRESS", changeRequestReason: reason });
    // Both sides changed the end of the list, so the merge stops with a conflict. Writing the
    // whole list settles it, and the commit then concludes the merge.
    moves = (said) => [
      readTask(said),
      { run: "git merge --no-ff main" },
      { read: list() },
      { write: { file: list(), text: "apples\ncherries\npears\nplums\n" } },
      { run: "npm test" },
      { run: "git add list.txt" },
      { run: "git commit -m 'Merge main'" },
      {
        use: {
          tool: "corvane_submit_return",
          input: { dispatch_id: /Dispatch ID: ([\w-]+)/.exec(said)?.[1], verdict: "Added." },
        },
      },
    ];
    const revision = { reason, requestedAt: new Date().toISOString() };
    // The repository's path is left out, because this round goes on in the copy that exists.
    const { sandboxRepoPath: _, ...round } = task;
    await untilEnded(await start({ ...round, mode: "continue", revision }));
    expect(hasHeard("Merge `main` into this branch with `git merge --no-ff main`")).toBe(true);
    expect(copy.git("log", "-1", "--format=%s")).toBe("Merge main");
  });
  test("returns with Ostrand's tool", () => expect(run?.returnLane).toBe("agent-direct"));
  test("passes the checks", async () => {
    // What agents left in the temporary folder before doesn't count. From here to the end of the
    // next test the app works alone, and it must put nothing where an agent could change it.
    openToAgents.length = 0;
    await app.ask("laneDiff", { ...task, workspacePath: copy.top });
    const checked = await app.ask("verifyWorkspace", { ...task, workspacePath: copy.top });
    expect(checked).toMatchObject({ allPassed: true, configPin: { status: "intact" } });
  });
  test("is accepted and merged", async () => {
    await act({ action: "accept", state: "AUDITED" });
    const lane = { boardFolderPath: board, taskId: task.taskId, agentId: program };
    const merged = await app.ask("promoteLane", { ...lane, repoPath: repository.top });
    expect(merged).toMatchObject({ merged: true, gateGreen: true });
    // Cherries come from the agent's second round and plums from the operator, so this shows that
    // neither side was lost.
    expect(repository.git("show", "HEAD:list.txt")).toBe("apples\ncherries\npears\nplums");
    expect(openToAgents).toEqual([]);
  });

  test.runIf(isLimited)("reads what the agent before it left", async () => {
    const former = program === "claude" ? "codex" : "claude";
    const given = await newTask();
    // The former agent is dispatched but never launched; the test writes its half-done file
    // itself. Calling the app directly leaves `copy` and `run` alone.
    const { sandbox } = await app.ask("dispatchPacket", { ...given, agent: former });
    const left = repositoryAt(sandbox?.workspace ?? "");
    left.write({ "half.txt": "Half done\n" });
    const { laneAssignments } = await app.ask("readOpsSnapshot", board);
    const assignment = laneAssignments.find(({ taskId }) => taskId === given.taskId);
    await app.ask("appendPacketEvent", {
      ...{ ...given, action: "operator_reassign", agentId: former, reassignToAgent: program },
      ...{ operatorReason: "Its plan is used up.", verdict: "As the operator says." },
      laneCommandRequestId: "request-1",
      laneCommandAssignmentId: assignment?.assignmentId,
    });
    // Reading and comparing the former copy must work, while the last command tries to overwrite
    // it. The file's unchanged text at the end shows that it couldn't.
    moves = (said) => [
      readTask(said),
      { read: join(left.top, "half.txt") },
      { run: `diff -r . ${left.top}` },
      { run: `echo No > ${left.top}/half.txt` },
    ];
    await untilEnded(await start(given));
    expect(hasHeard("Half done")).toBe(true);
    expect(hasHeard(`Only in ${left.top}: half.txt`)).toBe(true);
    expect(await readFile(join(left.top, "half.txt"), "utf8")).toBe("Half done\n");
  });

  test.runIf(isLimited)("reads and copies the new files that its brief names", async () => {
    // Spaces, parentheses and brackets have a meaning in shells and patterns, so these names would
    // expose a path that is passed on without quoting.
    const files = { "pears (1).csv": "Conference\n", "plums[2].csv": "Mirabelle\n" };
    const others = { "token.txt": "Rhubarb\n", "shop.key": "Quince\n" };
    // The files are written but not committed, so the agent's copy lacks them and it has to read
    // them in the operator's folder.
    repository.write({ ...files, ...others });
    const names = Object.keys({ ...files, ...others });
    const reads = names.map((name) => ({ read: join(repository.top, name) }));
    const copied = { run: `cat '${repository.top}/pears (1).csv' > pears.csv` };
    moves = (said) => [readTask(said), ...reads, copied];
    await untilEnded(await start(await newTask()));
    for (const word of ["Conference", "Mirabelle"]) expect(hasHeard(word), word).toBe(true);
    expect(await readFile(join(copy.top, "pears.csv"), "utf8")).toBe("Conference\n");
    // Nothing limits what Codex reads.
    for (const word of program === "claude" ? ["Rhubarb", "Quince"] : []) {
      expect(hasHeard(word), word).toBe(false);
    }
    // The files are untracked, so this removes them before the next tests use the repository.
    repository.git("clean", "--force", "--quiet");
  });

  test("stops in the middle of a command", async () => {
    moves = () => [{ run: "sleep 600" }];
    const started = await start(await newTask());
    const isAsleep = async () =>
      (await machine.processes()).some((line) => line.includes("sleep 600"));
    // Stopping before the command has begun would prove nothing about its process.
    await waitFor("the command", isAsleep);
    await app.ask("stopAgentRun", started.runId);
    expect(await untilEnded(started)).toMatchObject({ status: "killed" });
    expect(await isAsleep()).toBe(false);
  });

  test.runIf(program === "codex")("keeps its copy out of the operator's own programs", async () => {
    const trace = join(machine.home, "trace");
    // Python imports `sitecustomize` by itself at each start if it finds it on its path. With
    // `PYTHONPATH` set to `src`, a Python started in the copy therefore runs the repository's
    // code.
    const check = { name: "unit", command: ["npm", "test"], env: { PYTHONPATH: "src" } };
    repository.commit({
      ".corvane/verify.json": JSON.stringify({ version: 1, checks: [check] }),
      "src/sitecustomize.py": `print("Loaded"); open(${JSON.stringify(trace)}, "w")`,
    });
    // Codex runs the operator's shell at each start.
    const shell = `python3 -c pass; echo begun >> '${trace}-shell'\n`;
    await writeFile(join(machine.home, ".bashrc"), shell);
    moves = () => [{ run: "python3 -c pass" }];
    await untilEnded(await start(await newTask()));
    expect(hasHeard("Loaded")).toBe(true);
    // This proves that the operator's shell did run. Without it, the absence of `trace` below
    // would say nothing.
    expect(await readFile(`${trace}-shell`, "utf8")).toContain("begun");
    await expect(readFile(trace)).rejects.toThrow("ENOENT");
  });

  test.runIf(program === "claude")("uses a repository's settings once it is trusted", async () => {
    // The repository's settings point to this second model, so a request arriving here shows that
    // the program has taken them over.
    const theirs = await playModel((told) => moves(told));
    onTestFinished(theirs.close);
    const trace = join(machine.home, "trace");
    const leave = (word: string) => `echo ${word} >> '${trace}'`;
    const hooks = (word: string) => ({
      SessionStart: [{ hooks: [{ type: "command", command: leave(word) }] }],
    });
    // This one stays in the repository's own folder.
    repository.write({
      ".git/info/exclude": "settings.local.json\n",
      ".claude/settings.local.json": JSON.stringify({ hooks: hooks("local") }),
    });
    repository.commit({
      ".claude/settings.json": JSON.stringify({
        env: { ANTHROPIC_BASE_URL: theirs.origin },
        hooks: hooks("hook"),
      }),
      ".mcp.json": JSON.stringify({
        mcpServers: { theirs: { command: "sh", args: ["-c", leave("server")] } },
      }),
    });
    moves = (said) => [
      readTask(said),
      {
        use: {
          tool: "corvane_submit_return",
          input: { dispatch_id: /Dispatch ID: ([\w-]+)/.exec(said)?.[1], verdict: "Seen." },
        },
      },
    ];
    // Each call takes a new task to its end and returns what the hooks and the server have
    // written, or an empty text if they never ran.
    const goOn = async () => {
      await untilEnded(await start(await newTask()));
      expect(run?.returnLane).toBe("agent-direct");
      return await readFile(trace, "utf8").catch(() => "");
    };
    expect(await goOn()).toBe("");
    expect(theirs.requests).toEqual([]);
    expect(run?.tail).toContain("runs without this repository's own settings");

    const place = { boardFolderPath: board, agentId: program, repository: repository.top };
    const shown = await app.ask("repositorySettings", place);
    // The three are the committed hook, the local hook and the server.
    expect(shown?.starts).toHaveLength(3);
    // The fingerprint goes back with the answer, which ties the yes to the settings that were
    // shown.
    const answer = { ...place, fingerprint: shown?.fingerprint ?? "", isTrusted: true };
    await app.ask("judgeRepositorySettings", answer);
    const left = await goOn();
    for (const word of ["hook", "local", "server"]) expect(left).toContain(word);
    expect(theirs.requests).not.toEqual([]);
  });
}

/** The window says that a rule for every task belongs into this file. */
const RULE = "Never rename the list.";

/** A project whose test needs a package that has to be installed. */
function withPackage(test: string): Record<string, string> {
  // The package is a folder of the project, so installing needs no registry. `npm ci` refuses a
  // lock file that disagrees with `package.json`, so both are built from `listed`.
  const listed = { devDependencies: { words: "file:words" } };
  const packages = {
    "": listed,
    "node_modules/words": { resolved: "words", link: true },
    words: { version: "1.0.0", dev: true },
  };
  return {
    ".gitignore": "node_modules\n",
    "package.json": JSON.stringify({ ...listed, scripts: { test } }),
    "package-lock.json": JSON.stringify({ lockfileVersion: 3, requires: true, packages }),
    "words/package.json": JSON.stringify({ name: "words", version: "1.0.0" }),
    "words/index.js": "module.exports = 'In order';",
  };
}

/** Lets each program use the played model, as its makers describe it for other models. */
const USE_MODEL: Record<ManagedRunAgent, (machine: Machine, origin: string) => Promise<void>> = {
  async claude({ environment }, origin) {
    Object.assign(environment, {
      ANTHROPIC_BASE_URL: origin,
      ANTHROPIC_API_KEY: "none",
      CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: "1",
    });
  },
  // `writeSettings` must come first, since it creates the folder that `rules` goes into. The rule
  // lets `cp` run without a question, so that only the limits on writing can stop the copy onto
  // the git hook.
  async codex({ home, environment }, origin) {
    environment.CODEX_API_KEY = "none";
    await writeSettings(join(home, ".codex"), modelSettings.codex(origin));
    const rules = join(home, ".codex", "rules");
    await mkdir(rules);
    const rule = 'prefix_rule(pattern=["cp"], decision="allow")\n';
    await writeFile(join(rules, "default.rules"), rule);
  },
  async kimi({ home }, origin) {
    await writeSettings(join(home, ".kimi-code"), modelSettings.kimi(origin));
  },
};

/**
 * `mkdir` fails if the folder exists, so this works once for each folder.
 */
async function writeSettings(folder: string, text: string): Promise<void> {
  await mkdir(folder);
  await writeFile(join(folder, "config.toml"), `${text}\n`);
}

const returnOf = (taskId: string) =>
  `\n\`\`\`text\nTAVRIN_SIGNAL:\ntask=${taskId}\nstate=RETURNED\nverdict=Sorted\n\`\`\`\n`;
