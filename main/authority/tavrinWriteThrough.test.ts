/*
 * Runs decisions through `recordDecisionWriteThrough` against a test ledger that is opened anew
 * for each test. `decide` wraps each write in `withAuthRefreshRetry`, as a sign-in may expire
 * halfway. The tests then look at three places: the result, what the ledger holds, and the mapping
 * file in the data folder. Hooks in `service.before` replace or disturb the answer for one path
 * until they are cleared.
 */
import { readFile, writeFile } from "node:fs/promises";
import { beforeEach, expect, it } from "vitest";
import { expectMessages } from "../../common/lib/testing/expectMessages.js";
import { withAuthRefreshRetry } from "../account/tokenRefresh.js";
import { hostedDependencies } from "../hosted/hostedDependencies.js";
import { recordDecisionWriteThrough } from "./tavrinWriteThrough.js";
import { openLedgerAccount } from "./testing/ledgerService.js";
import { resolveTavrinProjectId, tavrinWriteThroughPath } from "./writeThroughMapping.js";

let test: Awaited<ReturnType<typeof openLedgerAccount>>;
beforeEach(async () => {
  test = await openLedgerAccount();
});

/**
 * A function, because `test` is assigned only in `beforeEach`.
 */
const dataFolder = () => test.account.store.folder;

/**
 * Members of `more` override the defaults, which is how a test changes or empties one field.
 */
function decide(more: object = {}) {
  // Built once per decision, outside the retried function. Both attempts therefore share one
  // `retryScratch`, while the next decision starts with a fresh one.
  const dependencies = {
    ...hostedDependencies(test.account),
    dataFolder: dataFolder(),
    retryScratch: {},
  };
  // The title ends in a space on purpose: the ledger must receive the trimmed name.
  const request = { cvProjectId: "p-1", cvProjectTitle: "Login ", decisionText: "REST", ...more };
  return withAuthRefreshRetry(test.account, () =>
    recordDecisionWriteThrough(request, dependencies),
  );
}

it("writes the project and the member with the first decision, and later only decisions", async () => {
  const { ledger, service } = test;
  const wendrelVerifyUrl = "https://evidence.test/1";
  // The empty text and the number among the alternatives are dropped, so only "Queues" reaches the
  // objective below.
  expect(await decide({ alternatives: ["Queues", "", 7], wendrelVerifyUrl })).toEqual({
    ok: true,
    tavrinProjectId: "project-1",
    memberId: "member-1",
    taskId: "task-1",
    taskNumber: expect.stringMatching(/^CV-DEC-[0-9a-z]+-[0-9a-z]{4}$/),
    decision: {
      decisionId: "d-1",
      policyName: null,
      ruleId: null,
      rationale: null,
      eventId: null,
      allowed: true,
    },
  });
  expect(ledger.projects).toMatchObject([{ name: "Ostrand: Login" }]);
  expect(ledger.members).toMatchObject([{ principal_ref: "user-1", role: "governor" }]);
  expect(ledger.tasks).toMatchObject([
    {
      state: "ready",
      objective_md:
        "Operator direction chosen in Ostrand.\n\nDecision: REST\n\nConsidered alternatives (preserved): Queues",
    },
  ]);
  expect(service.requests.at(-1)?.body.evidence_refs).toMatchObject([{ uri: wendrelVerifyUrl }]);
  const before = service.requests.length;
  expect(await decide()).toMatchObject({ taskId: "task-2", memberId: "member-1" });
  // The two requests create the task and move it. Project and member come from the mapping.
  expect(service.requests.length).toBe(before + 2);
});

it("loses no project when several are written at once", async () => {
  // "constructor" is also an inherited property of plain objects, so a careless lookup would find
  // an entry that was never saved.
  const ids = ["a", "b", "constructor", "d"];
  await Promise.all(ids.map((id) => decide({ cvProjectId: id, cvProjectTitle: id })));
  const found = await Promise.all(ids.map((id) => resolveTavrinProjectId(id, dataFolder())));
  // Numbers in the order of the calls show that the writes ran one after another and that none
  // overwrote another's entry.
  expect(found).toEqual(["project-1", "project-2", "project-3", "project-4"]);
});

it("claims the task that it created before the sign-in expired", async () => {
  const { ledger, service } = test;
  // The hook fires once the task exists. It removes itself and expires the tokens, so the first
  // move is refused and the second attempt goes through.
  service.before.set("/v1/tavrin/tasks/task-1/transition", async () => {
    service.before.clear();
    service.expireAccessTokens();
    return undefined;
  });
  expect(await decide()).toMatchObject({ ok: true, taskId: "task-1" });
  // The array must match in length too, so a second task from the retry would fail here.
  expect(ledger.tasks).toMatchObject([{ state: "ready" }]);
});

it("doesn't use another account's project, and finds its own again after losing the entry", async () => {
  await decide();
  const owner = { principalRef: "user-2", tenantId: null };
  expect(await resolveTavrinProjectId("p-1", dataFolder(), owner)).toBeNull();
  // Without an owner, the entry is found whoever it belongs to.
  expect(await resolveTavrinProjectId("p-1", dataFolder())).toBe("project-1");

  expectMessages("mapping corrupt JSON");
  // A lone brace isn't valid JSON, so the mapping is lost while the ledger keeps its data.
  await writeFile(tavrinWriteThroughPath(dataFolder()), "{");
  // The same ids come back: the project was found by its name and the member by the principal, and
  // neither was created twice.
  expect(await decide()).toMatchObject({ tavrinProjectId: "project-1", memberId: "member-1" });
  expect(JSON.parse(await readFile(tavrinWriteThroughPath(dataFolder()), "utf8"))).toEqual({
    version: 1,
    byCvProjectId: {
      "p-1": {
        tavrinProjectId: "project-1",
        memberId: "member-1",
        projectName: "Ostrand: Login",
        principalRef: "user-1",
        tenantId: "tenant-1",
      },
    },
  });
});

it("says what the service answered, and never the token", async () => {
  const { service } = test;
  const token = service.tokens[0] ?? "";
  // The answer is spread last, so 500 applies only where a test gives no status.
  const at = (path: string, answer: object) =>
    service.before.set(path, async () => ({ status: 500, ...answer }));
  at("/v1/tavrin/projects", { status: 403, body: { detail: { message: `No, ${token}` } } });
  expect(await decide()).toEqual({
    ok: false,
    reason: "project-create-failed",
    error: "project-create-failed",
    status: 403,
    message: "project-create: backend 403: No, [redacted]",
  });
  // A redirect ends as a failed call without a status, not as an answer.
  at("/v1/tavrin/projects", { status: 302, headers: { location: "http://127.0.0.1:1/" } });
  expect(await decide()).toMatchObject({ reason: "project-create-network" });
  // The hook covers the path for both methods, so creating reports a conflict and the listing that
  // follows it fails with 409 as well.
  at("/v1/tavrin/projects", { status: 409 });
  expect(await decide()).toMatchObject({ reason: "project-list-failed", status: 409 });
  service.before.clear();
  // Listing the members fails too, but that is tolerated. The reported failure is that of creating
  // one.
  at("/v1/tavrin/projects/project-1/members", {});
  expect(await decide()).toMatchObject({ reason: "member-create-failed", status: 500 });
  // The member hook is still active, yet the input is refused before any call.
  expect(await decide({ decisionText: "" })).toMatchObject({ reason: "invalid-input" });
});
