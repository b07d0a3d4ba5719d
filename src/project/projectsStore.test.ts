/*
 * Checks the store of projects together with what outlives a page: `localStorage` and, for
 * decisions, the file on the board. A test usually fills the storage, calls `loadPage` for a fresh
 * instance of the store, and then looks at the store, the storage or the stubbed board. Modules
 * that work on the store, such as the canon mirror, have to be imported after `loadPage`, because
 * an earlier import would belong to another instance. Storage, mocks and stubbed globals are reset
 * before each test, while tests with fake timers switch back themselves.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { ContinuityCanonFile } from "../../common/board/canon.js";
import { createPageFiles } from "../testing/pageFiles.js";
import { newProjectRecord } from "./newProject.js";
import type { ChatMessage } from "./projectRecord.js";
import { ROADMAP } from "./testing/roadmap.js";

const KEY = "corvane.projects.v1";
const UNREADABLE = `${KEY}.unreadable`;

/** Simulates a page that was just loaded, with the current storage. */
async function loadPage() {
  // Without this, the import below would return the cached store, which still holds the projects
  // of the previous page.
  vi.resetModules();
  const { projectsStore } = await import("./projectsStore.js");
  const { openStoredValues } = await import("../lib/storedValues.js");
  await openStoredValues(window.tavrin);
  return projectsStore.getState();
}

/**
 * The smallest entry that the tests store as a project. `changes` comes last, so it can also
 * replace these defaults.
 */
const project = (id: string, changes: object = {}) => ({
  id,
  title: id,
  chat: [],
  dashboard: [],
  cost: { label: "" },
  ...changes,
});
const store = (projects: Record<string, unknown>) =>
  localStorage.setItem(KEY, JSON.stringify(projects));

beforeEach(() => {
  localStorage.clear();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

test("repairs stored projects, and leaves out other entries", async () => {
  const returned = { returnState: "BLOCKED", returnVerdict: "No key" };
  // Entry `e` takes its keys from a real new record and sets each to 5, so a field added to new
  // records is covered here without a change to the test. Only its id, title and chat are then
  // given usable values, and the chat still contains a null entry and a broken pill.
  store({
    a: project("a", {
      workflow: "design",
      agents: ["claude", "Codex", "my agent"],
      crewStatus: [{ id: "claude", status: "running", ...returned }],
    }),
    b: { id: "b", title: "b" },
    c: project("c", {
      plan: { headline: "edited" },
      generatedRoadmap: { ...ROADMAP, mvp: undefined },
      dashboard: [
        { done: true, label: "1" },
        { done: true, label: "2" },
      ],
    }),
    d: project("d", { plan: { headline: "edited" }, generatedRoadmap: ROADMAP }),
    e: {
      ...Object.fromEntries(
        Object.keys(newProjectRecord({ ask: "", workflow: "build" }, "1")).map((key) => [key, 5]),
      ),
      ...{ id: "p-e", title: "e", chat: [null, { id: "m", label: "You", body: "Sort", pill: 5 }] },
    },
  });
  const { list, get } = await loadPage();
  // `b` is left out because it has little more than a title. `e` is kept in spite of its many
  // broken fields, and is listed with its own id `p-e`.
  expect(list().map(({ id }) => id)).toEqual(["a", "c", "d", "p-e"]);
  // The lookup uses the key in storage, `e`, although the record's id is `p-e`. The mission id is
  // rebuilt from the record's id, the null message is dropped, and the other message gets the role
  // `system` and loses its pill.
  expect(get("e")).toEqual({
    ...{ id: "p-e", missionId: "mission-e", title: "e", subtitle: "", state: "gathering" },
    ...{ workflow: "build", dashboard: [], preview: {}, cost: { label: "" }, isDogfood: false },
    ...{ chat: [{ id: "m", role: "system", label: "You", body: "Sort" }], seededDecisions: [] },
  });
  expect(get("a")).toMatchObject({ workflow: "build", agents: ["claude"] });
  // `running` is no lane status, so it falls back to `ready-to-brief`. What the agent returned is
  // kept nevertheless.
  expect(get("a")?.crewStatus).toEqual([{ id: "claude", status: "ready-to-brief", ...returned }]);
  // The roadmap of `c` lacks its `mvp` and can't be read, so no plan can be made from it. The
  // second dashboard item was stored as done and must now say that the roadmap is missing.
  expect(get("c")).toMatchObject({
    plan: undefined,
    dashboard: [{}, { done: false, label: "Generated roadmap could not be restored" }],
  });
  // A plan is made again from its roadmap, so the stored headline `edited` doesn't survive.
  expect(get("d")?.plan?.headline).toBe("A shop");
  // Ids also come from addresses, where anything can be written.
  expect(get("constructor")).toBeUndefined();
});

// In each row, the first object changes the request from which the record is made, and the second
// changes the source as it was stored later. The boolean tells whether the source is still there
// after loading.
test.each<[string, object, object, boolean]>([
  ["the default one of that moment", {}, {}, false],
  ["one that the operator has changed since", {}, { target: "/second" }, true],
  ["one to which he attached a text", {}, { attachedAt: "2026-03-02T09:05:03.000Z" }, true],
  ["one with which he began a project of his own", { taskId: undefined }, {}, true],
])(
  "tells whether the operator chose the repository that is stored with a task: %s",
  async (_, asked, changes, counts) => {
    const source = { kind: "repo", target: "/shop" } as const;
    // `asked` comes last, so the `taskId: undefined` of the last row really removes the task.
    const made = { ask: "Sort", workflow: "build", taskId: "TASK-1", source, ...asked } as const;
    const stored = { ...newProjectRecord(made, "1"), source: { ...source, ...changes } };
    store({ [stored.id]: stored });
    const { get } = await loadPage();
    expect(get(stored.id)?.source).toEqual(counts ? stored.source : undefined);
  },
);

test("a message comes back from storage as it was written", async () => {
  // `Required` makes the type check fail if a new optional field of `ChatMessage` isn't added
  // here, so no field can be lost in storage unnoticed.
  const message: Required<Omit<ChatMessage, "artifact">> = {
    ...{ id: "m", role: "crew", label: "Codex", body: "Task: TASK-1\n“Sorted.”", at: "12:03" },
    ...{ claim: "“Sorted.”", pill: { variant: "active", text: "Result received" } },
    ...{ chips: ["Try again"], awaitsAnswer: true },
  };
  store({ a: project("a", { chat: [message] }) });
  expect((await loadPage()).get("a")?.chat).toEqual([message]);
});

// The three texts are broken JSON, JSON that is no record of projects, and a record whose only
// entry is no usable project.
test.each(["{ torn", "[]", JSON.stringify({ a: { id: "a" } })])(
  "saves %s separately before replacing it, or replaces nothing",
  async (text) => {
    localStorage.setItem(KEY, text);
    // The original has to be kept before the spy replaces it, since the mock passes all other
    // writes on to it.
    const setItem = Storage.prototype.setItem;
    const warnings = vi.spyOn(console, "warn").mockImplementation(() => {});
    const full = vi.spyOn(Storage.prototype, "setItem").mockImplementation(function (
      this: Storage,
      key,
      value,
    ) {
      // Only the write of the separate copy fails. A write to `KEY` would succeed, so the
      // unchanged text below shows that the store itself holds back.
      if (key === UNREADABLE) throw new Error("QuotaExceededError");
      setItem.call(this, key, value);
    });
    const { create } = await loadPage();
    // Returns the same instance that `loadPage` created. `unsaved` is a plain value that changes,
    // so it is read from the current state each time.
    const { projectsStore } = await import("./projectsStore.js");
    create({ ask: "first", workflow: "build" });
    expect(localStorage.getItem(KEY)).toBe(text);
    expect(projectsStore.getState().unsaved).toBe("refused");
    expect(warnings.mock.calls.flat()).toEqual([
      "[projectsStore] persist failed — recent changes may not survive a reload: QuotaExceededError",
    ]);
    full.mockRestore();
    create({ ask: "second", workflow: "build" });
    expect(localStorage.getItem(UNREADABLE)).toBe(text);
    expect(projectsStore.getState().unsaved).toBeNull();
    // The first project was only in memory while saving was refused. The next successful save has
    // to include it, which makes two.
    expect((await loadPage()).list()).toHaveLength(2);
  },
);

test("gives a new project a title, agents and a plan", async () => {
  const { create } = await loadPage();
  const titleOf = (ask: string) => create({ ask, workflow: "audit" }).title;
  // Sixty characters still fit. With 61, the title is cut to 57 characters and an ellipsis.
  expect([titleOf(" "), titleOf("x".repeat(60)), titleOf("x".repeat(61))]).toEqual([
    "New audit project",
    "x".repeat(60),
    `${"x".repeat(57)}…`,
  ]);
  const source = { kind: "repo", target: "/shop", notes: "main only" } as const;
  const created = create({ ask: "Ship", workflow: "administer", source });
  expect(created.crewStatus).toMatchObject([{ id: "claude", status: "ready-to-brief" }]);
  expect(created.chat[1]?.body).toBe("Task source: repo\n/shop\nNotes: main only");
  expect(created.missionId).toBe(created.id.replace(/^p-/, "mission-"));
});

test("marks a project as working after a dispatch, and forgets the old return", async () => {
  const { create, updateCrewStatus, get } = await loadPage();
  const { id } = create({ ask: "Ship", workflow: "build", agents: ["claude", "codex"] });
  const returned = { returnState: "BLOCKED", lastEventAt: "2026-03-02T10:00:00Z" };
  // The second entry differs from the lane only in its capital letter and must be ignored. If it
  // were taken for `codex`, its `sent` would erase the return, and if it were added, there would
  // be three lanes.
  updateCrewStatus(id, [
    { id: "codex", status: "returned", taskId: "TASK-1", ...returned },
    { id: "Codex", status: "sent" },
  ]);
  expect(get(id)).toMatchObject({
    state: "working",
    cost: { label: "Local handoffs written · waiting for return signals" },
    crewStatus: [
      { id: "claude", status: "ready-to-brief" },
      { id: "codex", ...returned },
    ],
  });
  expect(get(id)?.dashboard[3]).toEqual({
    done: true,
    active: false,
    label: "Local agent handoffs written",
  });
  // A new dispatch keeps the lane's task but must clear the claims of the earlier return, which
  // would otherwise look like the answer to the new one.
  updateCrewStatus(id, [{ id: "codex", status: "sent" }]);
  const lane = get(id)?.crewStatus?.[1];
  expect([lane?.taskId, lane?.returnState]).toEqual(["TASK-1", undefined]);
});

test("saves decisions to the board once, and takes none from there", async () => {
  vi.useFakeTimers();
  // The last element is what the board currently holds. Files are cloned on the way in and out, so
  // later changes in the page can't alter what was saved.
  const saved: ContinuityCanonFile[] = [];
  let saveAnswers = { ok: true };
  vi.stubGlobal("tavrin", {
    ...createPageFiles(),
    loadContinuityCanon: async () => structuredClone(saved.at(-1) ?? null),
    saveContinuityCanon: async (_folder: string, file: ContinuityCanonFile) => {
      if (saveAnswers.ok) saved.push(structuredClone(file));
      return saveAnswers;
    },
  });
  localStorage.setItem("tavrin-desktop.boardFolderPath", "/board");
  const { create, appendCanonDecision, curateCanon, get } = await loadPage();
  const { startCanonMirror } = await import("../task/canon/canonMirror.js");
  startCanonMirror();
  const { id } = create({ ask: "Ship", workflow: "build" });
  const decisions = () => get(id)?.canon?.decisions.map(({ decisionText }) => decisionText);
  expect(appendCanonDecision("gone", { decisionText: "", alternatives: [] })).toBeNull();
  for (const decisionText of ["a", "b", "c"]) {
    appendCanonDecision(id, { decisionText, alternatives: [] });
  }
  await vi.advanceTimersByTimeAsync(500);
  // Three decisions in quick succession lead to a single save that contains all of them.
  expect(saved.map(({ canons }) => canons[id]?.decisions.length)).toEqual([3]);

  // While the board refuses, the page keeps its own state. After the board accepts again, the
  // change must arrive without another edit, and exactly once.
  saveAnswers = { ok: false };
  curateCanon(id, (canon) => ({ ...canon, decisions: canon.decisions.slice(1) }));
  await vi.advanceTimersByTimeAsync(60_000);
  expect(decisions()).toEqual(["b", "c"]);
  saveAnswers = { ok: true };
  await vi.advanceTimersByTimeAsync(60_000);
  expect([decisions(), saved.length]).toEqual([["b", "c"], 2]);

  // Others can write to the board, so nothing comes from there without a question.
  const [canon] = Object.values(saved.at(-1)?.canons ?? {});
  const [decision] = canon?.decisions ?? [];
  if (!canon || !decision) throw new Error("Nothing was saved.");
  const added = { ...decision, id: "other", decisionText: "d" };
  const theirs = { ...canon, decisions: [...canon.decisions, added] };
  saved.push({ version: 1, canons: { [id]: theirs } });
  await vi.advanceTimersByTimeAsync(60_000);
  // The third file is the one pushed above. The page has neither taken over `d` nor written over
  // the foreign file.
  expect([decisions(), saved.length]).toEqual([["b", "c"], 3]);

  // The page reloads before the board has received the newest change.
  curateCanon(id, (held) => ({ ...held, decisions: held.decisions.slice(1) }));
  // No timer has run since the last change, so the board still holds `b`, `c` and `d`, while the
  // change itself must come from `localStorage`.
  const loadedAgain = await loadPage();
  (await import("../task/canon/canonMirror.js")).startCanonMirror();
  await vi.advanceTimersByTimeAsync(30_000);
  expect(loadedAgain.get(id)?.canon?.decisions).toHaveLength(1);
  expect(saved.at(-1)?.canons[id]?.decisions).toHaveLength(1);
  vi.useRealTimers();
});

test("neither writes nor reads decisions of another board's projects", async () => {
  vi.useFakeTimers();
  const { create, appendCanonDecision, get } = await loadPage();
  const { emptyContinuityCanon } = await import("./canonChanges.js");
  const { startCanonMirror } = await import("../task/canon/canonMirror.js");
  const project = create({ ask: "Ship", workflow: "build", boardFolderPath: "/other" });
  const saveContinuityCanon = vi.fn().mockResolvedValue({ ok: true });
  // The board offers a canon for exactly this project's id, so only the differing folder, `/other`
  // instead of `/board`, can keep the page from reading it.
  const canon = emptyContinuityCanon(project.id);
  const loadContinuityCanon = async () => ({ version: 1, canons: { [project.id]: canon } });
  vi.stubGlobal("tavrin", { saveContinuityCanon, loadContinuityCanon });
  localStorage.setItem("tavrin-desktop.boardFolderPath", "/board");
  startCanonMirror();
  await vi.advanceTimersByTimeAsync(1000);
  expect(get(project.id)?.canon).toBeUndefined();
  appendCanonDecision(project.id, { decisionText: "a", alternatives: [] });
  await vi.advanceTimersByTimeAsync(1000);
  expect(saveContinuityCanon).not.toHaveBeenCalled();
  vi.useRealTimers();
});

test("keeps the projects of other tabs of the browser", async () => {
  const ask = (title: string) => ({ title, ask: title, workflow: "build" as const });
  const first = await loadPage();
  first.create(ask("Kept"));
  // Loading again doesn't end `first`: its functions still work on their own store instance. The
  // two behave like tabs that share one `localStorage`.
  const second = await loadPage();
  const fromSecond = second.create(ask("Second"));
  // No storage event has been sent yet, so `first` can know of `Second` only by reading the
  // storage when it saves.
  const fromFirst = first.create(ask("First"));
  expect(first.list().map(({ title }) => title)).toEqual(["Kept", "Second", "First"]);

  // The browser sends this event only to the other tabs.
  window.dispatchEvent(new StorageEvent("storage", { key: KEY, newValue: "{}" }));
  // The event carried an empty record, so `First` must have been read from the storage itself and
  // not from the event.
  expect(second.get(fromFirst.id)?.title).toBe("First");
  expect(second.get(fromSecond.id)?.title).toBe("Second");
  const reloaded = await loadPage();
  expect(reloaded.list()).toHaveLength(3);
});

test("stores nothing more after the operator has signed out", async () => {
  const projects = await loadPage();
  const { id } = projects.create({ workflow: "build", title: "Tea", ask: "Sell tea" });
  const { clearStoredProjects, endStoringProjects } = await import("./browserProjects.js");
  clearStoredProjects();
  endStoringProjects();
  // Stands for an answer that arrives late. It changes a project that is still in memory, and an
  // ordinary save would bring the cleared projects back.
  projects.appendChat(id, { id: "late", role: "system", label: "Ostrand", body: "Sound." });
  expect(localStorage.getItem(KEY)).toBeNull();
});
