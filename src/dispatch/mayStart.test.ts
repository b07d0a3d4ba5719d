/*
 * Checks whether an agent may start a task and in which folder, against a bridge whose answers a
 * test replaces where they matter. `may` asks for a single start and `answerOf` reduces the answer
 * to something that is easy to compare, while the crew of a project goes through mayLaunch. Rules,
 * projects and remembered repositories are kept outside the tests, so they are reset before each
 * one, and a test that needs a task without a project empties the projects again on its way.
 */
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { RepositorySettings } from "../../common/agents/repositorySettings.js";
import type { HeldLane } from "../../common/board/lanes.js";
import type { RecentDispatch } from "../../common/board/opsSnapshot.js";
import { RefusalError } from "../../common/lib/refusals.js";
import type { RepositoryInspection, RepositoryState } from "../../common/repository/repository.js";
import { settingsQuestions } from "../agents/trustRepository.js";
import { registerBoundaryConfirmHost } from "../boundaries/boundaryConfirm.js";
import { addBoundaryRule, clearBoundaryRules } from "../boundaries/boundaryStore.js";
import { rememberTaskRepository, saveDefaultRepoPath } from "../lib/workSettings.js";
import { newProjectRecord } from "../project/newProject.js";
import type { ProjectSource } from "../project/projectRecord.js";
import { projectsStore } from "../project/projectsStore.js";
import { attemptStart } from "./attemptStart.js";
import { mayLaunch, mayStart, type StartBridge, type StartStep } from "./mayStart.js";
import { chooseRepository } from "./startPlace.js";
import { freshOps, startBridge } from "./testing/startBridge.js";

const TASK = "TASK-1";
const ask = vi.fn(async () => true);

beforeEach(() => {
  localStorage.clear();
  clearBoundaryRules();
  projectsStore.setState({ byId: {} });
  saveDefaultRepoPath("/shop");
  // The reset also drops the "no" that a test may have left behind, so the operator agrees unless
  // a test says otherwise.
  ask.mockReset().mockResolvedValue(true);
  // Vitest runs a function that beforeEach returns once the test is over, so the host can be taken
  // away again.
  return registerBoundaryConfirmHost(ask);
});

const may = (
  steps: readonly StartStep[],
  changes: Partial<StartBridge> = {},
  { agent = "codex", ...more }: Partial<Parameters<typeof mayStart>[1]> = {},
) => mayStart(startBridge(changes), { steps, boardFolderPath: "/b", taskId: TASK, agent, ...more });

/** The place, or why there is none. */
async function answerOf(answer: ReturnType<typeof may>) {
  // Null stands for a start that ended without a message, and undefined for a permit without a
  // place, which is what a run alone gets.
  const given = await answer;
  if (given.ok) return given.permit.place;
  const { refusal } = given;
  return refusal && [refusal.message, ...refusal.remedies.map(({ kind }) => kind)];
}

/**
 * Replaces all projects with this one. It names the task and the board, so mayStart finds it
 * without being handed a project.
 */
function projectWith(source: ProjectSource) {
  const asked = { ask: "Sort", workflow: "build", taskId: TASK, boardFolderPath: "/b" } as const;
  const project = { ...newProjectRecord(asked, "1"), source };
  projectsStore.setState({ byId: { [project.id]: project } });
  return project;
}

/**
 * The first word need only occur in the message, but the others are the exact kinds of all
 * remedies in their order, so an additional button fails the test too.
 */
const refused = (...words: string[]) => [
  expect.stringContaining(words[0] ?? ""),
  ...words.slice(1),
];

// The last two rows with "/texts" differ only in the agent. Ostrand runs codex itself, so it needs
// a copy, which only a repository can give. It can't run cursor, so that agent may work in the
// plain folder.
test.each<[string, ProjectSource | null, RepositoryState, string, unknown]>([
  ["the default repository", null, "ok", "codex", { sandboxRepoPath: "/shop" }],
  [
    "its own repository",
    { kind: "repo", target: "/mine" },
    "ok",
    "codex",
    { sandboxRepoPath: "/mine" },
  ],
  [
    "its own folder",
    { kind: "folder", target: "/mine/a" },
    "ok",
    "codex",
    { sandboxRepoPath: "/mine/a" },
  ],
  [
    "the default one for a web page",
    { kind: "url", target: "https://a.b" },
    "ok",
    "codex",
    { sandboxRepoPath: "/shop" },
  ],
  [
    "no copy of a plain folder",
    { kind: "docs", target: "/texts" },
    "not-git",
    "codex",
    refused("/texts isn't a git repository yet", "makeRepository", "chooseRepository"),
  ],
  [
    "a plain folder for an agent that is opened by hand",
    { kind: "docs", target: "/texts" },
    "not-git",
    "cursor",
    { workFolder: "/texts" },
  ],
  [
    "nothing with an old git",
    null,
    "git-outdated",
    "codex",
    refused("git 2.38 or newer", "chooseRepository"),
  ],
])("a task is worked on in %s", async (_, source, state, agent, place) => {
  projectsStore.setState({ byId: {} });
  if (source) projectWith(source);
  const inspectRepository = async ({ path }: { path: string }) => ({ state, path, detail: "2.34" });
  expect(await answerOf(may(["handOver"], { inspectRepository }, { agent }))).toEqual(place);
});

test("a waiting task stays in the repository that was chosen for it, also when that is gone", async () => {
  const task = { boardFolderPath: "/b", taskId: TASK };
  rememberTaskRepository(task, "/shop");
  saveDefaultRepoPath("/other");
  // Every repository exists except the one that is named as gone.
  const start = (gone: string, taskId = TASK) =>
    answerOf(
      may(
        ["handOver"],
        { repositoryExists: async ({ path }) => ({ exists: path !== gone }) },
        { taskId },
      ),
    );
  // The default is "/other" by now, so "/shop" can only come from what was remembered for the
  // task. TASK-2 has nothing remembered and takes the default. When "/shop" is gone, the start is
  // refused instead of moving quietly to "/other".
  expect(await start("")).toEqual({ sandboxRepoPath: "/shop" });
  expect(await start("", "TASK-2")).toEqual({ sandboxRepoPath: "/other" });
  expect(await start("/shop")).toEqual(refused("/shop no longer exists", "chooseRepository"));

  // chooseRepository isn't given a bridge, so the folder picker is replaced on the global object.
  vi.stubGlobal("tavrin", { pickSourceTarget: async () => "/moved" });
  await chooseRepository(undefined, task);
  vi.unstubAllGlobals();
  // Sets the default once more, so that "/moved" can't have come from there, whatever the choice
  // did to it.
  saveDefaultRepoPath("/other");
  expect(await start("/shop")).toEqual({ sandboxRepoPath: "/moved" });
});

test("asks for a repository that is known only by its address, and remembers it for the project", async () => {
  const { id } = projectWith({ kind: "repo", target: "https://a.b/shop.git" });
  const pickSourceTarget = vi.fn(async () => "/clone");
  vi.stubGlobal("tavrin", { pickSourceTarget });
  // The next start doesn't stop there again.
  const showsFirst = async (repository: string) => repository === "/clone";
  // The picked folder has something to show first, so this start ends without a message. The next
  // one finds the folder already known and doesn't consult showsFirst, which would still say yes.
  expect(await answerOf(may(["handOver"], {}, { showsFirst }))).toBeNull();
  expect(await answerOf(may(["handOver"], {}, { showsFirst }))).toEqual({
    sandboxRepoPath: "/clone",
  });
  expect(pickSourceTarget).toHaveBeenCalledTimes(1);
  // The address gives way to the folder as the target but stays in the notes, which
  // agentLoopObjective passes on to the agent.
  expect(projectsStore.getState().get(id)?.source?.notes).toContain("https://a.b/shop.git");
  vi.unstubAllGlobals();
});

test("lets the operator choose another repository where the next start looks for it", async () => {
  const question = { steps: ["handOver"], boardFolderPath: "/b", taskId: TASK } as const;
  const remedies = async () => {
    // The error carries only a code and a text, so it can't say where a new choice belongs. That
    // has to be the project if the task has one, or else the task itself, because a choice saved
    // elsewhere wouldn't be found by the next start.
    const outcome = await attemptStart(startBridge(), { ...question, agent: "codex" }, async () => {
      throw new RefusalError("WORKSPACE_NOT_MADE", "No copy.");
    });
    return outcome.kind === "refused" && outcome.refusal?.remedies;
  };
  projectsStore.setState({ byId: {} });
  const task = { boardFolderPath: "/b", taskId: TASK };
  expect(await remedies()).toEqual([{ kind: "chooseRepository", task }]);
  const { id: projectId } = projectWith({ kind: "repo", target: "/mine" });
  expect(await remedies()).toEqual([{ kind: "chooseRepository", projectId }]);
});

test("goes on in the copy in which the agent already worked, as long as it is there", async () => {
  projectsStore.setState({ byId: {} });
  // The part before "-worktrees" is the repository of this copy. It differs from the default
  // "/shop", so the results show which of the two was taken.
  const sandboxWorkspace = "/old-worktrees/codex-TASK-1";
  const dispatch = { taskId: TASK, agentId: "codex", agent: "Codex", chainPosition: 3 };
  const sent = { ...dispatch, pin: { sandboxWorkspace } } as unknown as RecentDispatch;
  const readOpsSnapshot = async () => freshOps({ recentDispatches: [sent] });
  expect(await answerOf(may(["handOver"], { readOpsSnapshot }))).toEqual({
    sandboxRepoPath: "/old",
  });
  // Another agent starts beside it, unless the operator attached a repository to the task.
  const claude = () => answerOf(may(["handOver"], { readOpsSnapshot }, { agent: "claude" }));
  expect(await claude()).toEqual({ sandboxRepoPath: "/old" });
  // An attached repository outranks the copy of another agent, but without one claude follows
  // codex to "/old".
  projectWith({ kind: "repo", target: "/mine" });
  expect(await claude()).toEqual({ sandboxRepoPath: "/mine" });
  projectsStore.setState({ byId: {} });

  const found = (copy: Partial<RepositoryInspection>, exists = true): Partial<StartBridge> => ({
    readOpsSnapshot,
    // Only the copy gets the unusual state; other paths are sound repositories. With `exists`
    // false, "/old" alone is gone.
    inspectRepository: async ({ path }) => ({
      path,
      state: "ok",
      ...(path === sandboxWorkspace && copy),
    }),
    repositoryExists: async ({ path }) => ({ exists: exists || path !== "/old" }),
  });
  const moved = { state: "git-error", detail: "run git worktree repair" } as const;
  // Each row holds the place for handing the task over and the reason why a run in the old copy is
  // refused, or null if it isn't. Handing over can fall back to the default "/shop", but a run has
  // to go on in its copy. In the second row the copy itself still works and names "/renamed" as
  // its repository, so both steps succeed.
  const cases: [Partial<StartBridge>, string, unknown][] = [
    [found({ state: "missing" }), "/shop", `worked is gone: ${sandboxWorkspace}`],
    [found({ repository: "/renamed" }, false), "/renamed", null],
    [found(moved, false), "/shop", "run git worktree repair. Mend that, or"],
    [found({ state: "unknown", detail: "Not yours" }), "/shop", "Not yours. To work in"],
  ];
  for (const [bridge, sandboxRepoPath, reason] of cases) {
    expect(await answerOf(may(["handOver"], bridge))).toEqual({ sandboxRepoPath });
    const run = await answerOf(may(["run"], bridge, { copy: sandboxWorkspace }));
    if (typeof reason === "string") expect(run).toEqual(refused(reason, "startAgain"));
    else expect(run).toBeUndefined();
  }
});

test("a project's next task is done where its last one was, unless he attached another place", async () => {
  const sandboxWorkspace = "/old-worktrees/codex-TASK-1";
  const dispatch = { taskId: TASK, agentId: "codex", agent: "Codex", pin: { sandboxWorkspace } };
  const sent = { ...dispatch, chainPosition: 3 } as unknown as RecentDispatch;
  const bridge = startBridge({
    readOpsSnapshot: async () => freshOps({ recentDispatches: [sent] }),
  });
  const places = async (source: ProjectSource) => {
    // No task is named, because the launch will create one. The place is therefore looked up
    // through the project's latest task, whichever agent worked on it, so claude gets "/old" as
    // well.
    const question = {
      boardFolderPath: "/b",
      project: projectWith(source),
      crew: ["codex", "claude"],
    };
    const answer = await mayLaunch(bridge, question);
    return answer?.permits.map(({ handOver }) => handOver.place);
  };
  const [old, mine] = ["/old", "/mine"].map((sandboxRepoPath) => ({ sandboxRepoPath }));
  expect(await places({ kind: "none", target: "" })).toEqual([old, old]);
  expect(await places({ kind: "repo", target: "/mine" })).toEqual([mine, mine]);
});

test("asks the operator last, and only about a start that can succeed", async () => {
  // Every start now needs the operator's yes, so a call of `ask` shows that a start got past all
  // other checks.
  addBoundaryRule({ agent: "*", kind: "*", projectId: "*", verb: "ask-first" });
  const hold = { laneId: `codex::${TASK}`, level: "FULL_HUMAN", chainPosition: 7, reason: "wait" };
  const held = async () => freshOps({ heldLanes: [hold as HeldLane] });
  const needsLogin = async () => [{ id: "codex", state: "needs_login", evidence: "" } as const];
  const unapproved = async () => ({
    needsApproval: true,
    approved: false,
    fingerprint: "f",
    command: { cmd: "x", args: [] },
  });
  // Each row breaks one thing that is checked before the rules: the hold on the lane, the sign-in,
  // the approval of the command, the agent's program and the reading of the board.
  const cases: [readonly StartStep[], Partial<StartBridge>, unknown][] = [
    [["run"], { readOpsSnapshot: held }, refused("is HELD at FULL_HUMAN, chain #7 — wait.")],
    [["handOver", "run"], { probeAgentAuth: needsLogin }, refused("needs a login first")],
    [["run"], { describeRunCommand: unapproved }, refused("needs your approval", "approveCommand")],
    [
      ["handOver", "run"],
      { checkAgentRun: () => Promise.reject(new Error("codex was not found on PATH.")) },
      refused("codex was not found on PATH."),
    ],
    [
      ["run"],
      { readOpsSnapshot: () => Promise.reject(new Error("No board.")) },
      refused("No board."),
    ],
  ];
  for (const [steps, changes, answer] of cases) {
    expect(await answerOf(may(steps, changes))).toEqual(answer);
  }
  expect(await answerOf(may(["run"], {}, { agent: "cursor" }))).toEqual(
    refused("can't run Cursor"),
  );
  expect(ask).not.toHaveBeenCalled();

  expect((await may(["handOver", "run"])).ok).toBe(true);
  // One press covers two steps, and each has its own kind of rule, so he is asked once for handing
  // over and once for the run.
  expect(ask).toHaveBeenCalledTimes(2);
  ask.mockResolvedValue(false);
  // The name on the board serves as well as the id.
  expect(await answerOf(may(["handOver"], {}, { agent: "Claude Code" }))).toEqual(
    refused("you declined the ask-first boundary confirmation for a local agent handoff to Claude"),
  );
});

test("asks before a run whether the settings that a repository brings may be used", async () => {
  const settings: RepositorySettings = {
    ...{ repository: "/shop", starts: ["npx evil"], sets: [], checks: [], fingerprint: "f" },
    answer: "none",
  };
  const repositorySettings = vi.fn(async () => settings);
  const judgeRepositorySettings = vi.fn(async () => {});
  const bridge = { repositorySettings, judgeRepositorySettings };
  const start = () => may(["handOver", "run"], bridge);
  // Nobody can ask, so they aren't used.
  expect((await start()).ok).toBe(true);
  expect(judgeRepositorySettings).not.toHaveBeenCalled();

  const question = vi.fn<() => Promise<"trust" | "without" | null>>();
  // Takes the question away at the end, because a start in a later test would otherwise wait on
  // it.
  onTestFinished(settingsQuestions.register(question));
  question.mockResolvedValueOnce(null);
  // Closing the question cancels the start. The refusal is null, since he needs no explanation for
  // his own choice.
  expect(await start()).toEqual({ ok: false, refusal: null });
  // Both answers let the start go on; they differ only in what is recorded for this fingerprint.
  for (const [answer, isTrusted] of [["trust", true] as const, ["without", false] as const]) {
    question.mockResolvedValueOnce(answer);
    expect((await start()).ok).toBe(true);
    const judged = { agentId: "codex", repository: "/shop", fingerprint: "f", isTrusted };
    expect(judgeRepositorySettings).toHaveBeenLastCalledWith(expect.objectContaining(judged));
  }
  question.mockResolvedValueOnce("trust");
  // If his answer can't be recorded, the start is refused, although he agreed.
  judgeRepositorySettings.mockRejectedValueOnce(new Error("They have changed."));
  expect(await answerOf(start())).toEqual(refused("They have changed."));
  // Handing over alone doesn't raise the question, and neither do settings that he has declined
  // before. So the four calls are the cancelled one, the two in the loop and the one whose answer
  // couldn't be recorded.
  expect((await may(["handOver"], bridge)).ok).toBe(true);
  repositorySettings.mockResolvedValueOnce({ ...settings, answer: "declined" });
  expect((await start()).ok).toBe(true);
  expect(question).toHaveBeenCalledTimes(4);
});

test("answers for each agent of a project, whose own rules apply to its launch alone", async () => {
  const project = projectWith({ kind: "repo", target: "/mine" });
  addBoundaryRule({
    agent: "claude",
    kind: "supervised-run",
    projectId: project.id,
    verb: "never",
  });
  // Kimi lacks its sign-in and is refused with a reason, which leaves the rest of the crew
  // untouched. Claude may get the task but not be run, because of the rule, and cursor isn't run
  // because Ostrand can't do that.
  const probeAgentAuth = async () => [{ id: "kimi", state: "needs_login", evidence: "" } as const];
  const crew = ["codex", "kimi", "claude", "cursor"];
  const answer = await mayLaunch(startBridge({ probeAgentAuth }), {
    boardFolderPath: "/b",
    project,
    crew,
  });
  expect(answer?.permits.map(({ agentId, run }) => [agentId, run !== undefined])).toEqual([
    ["codex", true],
    ["claude", false],
    ["cursor", false],
  ]);
  expect([...(answer?.refusals.keys() ?? [])]).toEqual(["kimi"]);
  // The rule names the project, and mayStart passes no project to checkBoundary, so the same agent
  // may be run on its own.
  expect((await may(["run"], {}, { agent: "claude" })).ok).toBe(true);
});
