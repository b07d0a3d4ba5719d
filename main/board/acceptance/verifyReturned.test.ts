import { execFileSync } from "node:child_process";
import { appendFileSync, readFileSync } from "node:fs";
import { readdir, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test, vi } from "vitest";
import { isConsoleAct } from "../../../common/board/packet/operatorActs.js";
import { signalBlock } from "../../../common/board/packet/signalBlock.js";
import { repositoryAt } from "../../repository/testing/testRepository.js";
import { appendPacketEvent } from "../acts/packetEvents.js";
import { readOpsSnapshot } from "../readModel/readOpsSnapshot.js";
import { resolveChainAcceptGate } from "./acceptGate.js";
import { promoteLaneBranch } from "./mergeLane.js";
import { diffReturnedCopy, enforceReturnedPacketPolicy } from "./returnedChanges.js";
import { makeReturnedWork, TASK } from "./testing/returnedWork.js";
import { verifyReturnedPacket } from "./verifyReturned.js";

test("work that passes its checks is recorded and can be accepted", async () => {
  const work = await makeReturnedWork();
  const head = work.copy.git("rev-parse", "HEAD");
  // Simulates a clock that was set back after the files were written.
  const clock = vi.spyOn(Date, "now").mockReturnValue(Date.now() - 3_600_000);
  const answer = await verifyReturnedPacket(work.request);
  clock.mockRestore();
  expect(answer).toMatchObject({
    allPassed: true,
    configPin: { status: "intact", details: [] },
    signalAppended: true,
  });
  const record = (await work.records()).at(-1);
  expect(record).toMatchObject({
    type: "verify",
    checkCount: 1,
    failCount: 0,
    infraCount: 0,
    workspaceHead: head,
    workspaceClean: true,
    checkInputs: { status: "compared" },
  });
  expect(Object.keys(record ?? {}).join()).toBe(
    "id,type,taskId,workspace,allPassed,summary,policyPresent,policyAllowed,pinStatus,pinDetails,checkCount,failCount,infraCount,workspaceHead,workspaceClean,merge,checkInputs,acceptLeavesRecord,at,chainPrev,chainPosition,chainHash",
  );
  const packet = await work.packet();
  expect(packet).toContain("\nState: IN_PROGRESS\n");
  expect(packet).toContain(
    "action=verify\nverdict=verification passed — unit:pass | exam intact (configs match the dispatch pin)\n",
  );
  const gate = await resolveChainAcceptGate(work.request.boardFolderPath, TASK);
  expect(gate).toMatchObject({ green: true, verifiedHead: head });
});

test("work returned again with the same text after a change request can be accepted", async () => {
  const { request, dispatch, records } = await makeReturnedWork();
  const { workspacePath, ...packet } = request;
  const act = (fields: object) =>
    appendPacketEvent({ ...packet, workspacePath, verdict: "x", agentId: "claude", ...fields });
  const returned = `\n\`\`\`text\nTAVRIN_SIGNAL:\ntask=${TASK}\nagent=claude\nstate=RETURNED\n\`\`\`\n`;
  appendFileSync(request.filePath, returned);
  await verifyReturnedPacket(request);
  const changes = { action: "request_changes", state: "IN_PROGRESS", changeRequestReason: "More." };
  await act(changes);
  await dispatch({ mode: "continue" });

  appendFileSync(request.filePath, returned);
  const accept = { action: "accept", state: "AUDITED" };
  await readOpsSnapshot(request.boardFolderPath);
  await expect(act(accept)).rejects.toThrow("predates the newest dispatch");
  await verifyReturnedPacket(request);
  expect(await act(accept)).toMatchObject({ overrideRecorded: false });
  const returns = (await records()).filter((record) => record.type === "agent_signal");
  expect(returns.filter((record) => !isConsoleAct(record))).toHaveLength(2);
});

test("an unread return makes the last check outdated", async () => {
  const { request } = await makeReturnedWork();
  await verifyReturnedPacket(request);
  const { boardFolderPath, workspacePath, ...packet } = request;
  const block = signalBlock({ taskId: TASK, state: "BLOCKED", verdict: "Wait, it loses data." });
  const handoff = path.join(boardFolderPath, "handoffs", "FOR-CLAUDE-NOW.md");
  appendFileSync(handoff, `\n${block}\n`);
  const accept = { ...packet, boardFolderPath, workspacePath, action: "accept", verdict: "Good." };
  await expect(appendPacketEvent(accept)).rejects.toThrow("returned again after the last");
});

test("a changed or missing exam shows, and is recorded all the same", async () => {
  const work = await makeReturnedWork(["false"]);
  const exam = path.join(work.copy.top, ".corvane/verify.json");
  const formatted = JSON.stringify(JSON.parse(readFileSync(exam, "utf8")), null, "\t");
  await writeFile(exam, formatted);
  const { configPin } = await verifyReturnedPacket(work.request);
  expect(configPin.status).toBe("intact");
  await writeFile(exam, formatted.replace('"false"', '"true"'));
  const changed = await verifyReturnedPacket(work.request);
  expect(changed).toMatchObject({ allPassed: true, configPin: { status: "drift" } });
  expect(changed.configPin.details[0]).toMatch(
    /^verify.json CHANGED after dispatch \(pinned \w{12}…/,
  );
  await rm(exam);
  const missing = await verifyReturnedPacket(work.request);
  expect(missing.summary).toMatch(/^verify config unloadable — /);
  expect(missing.configPin.details).toEqual(["verify.json REMOVED after dispatch"]);
  const records = (await work.records()).filter(({ type }) => type === "verify");
  expect(records).toMatchObject([{}, { pinStatus: "drift" }, { checkCount: 0 }]);
});

test("an exam that the agent changed counts only if the operator's repository has the same one", async () => {
  const work = await makeReturnedWork(["false"]);
  const easy = { version: 1, checks: [{ name: "unit", command: ["true"] }] };
  work.copy.commit({ ".corvane/verify.json": JSON.stringify(easy) });
  const revision = { reason: "Mend the rest too.", requestedAt: "2026-03-02" };
  for (const start of [{ mode: "continue", revision } as const, {}]) {
    await work.dispatch(start);
    const { configPin } = await verifyReturnedPacket(work.request);
    expect(configPin.details).toEqual([
      expect.stringMatching(/^verify.json CHANGED after dispatch/),
    ]);
    expect(await resolveChainAcceptGate(work.request.boardFolderPath, TASK)).toMatchObject({
      green: false,
      reason: "the exam is not anchored to the dispatch pin (drift)",
    });
  }
  work.shop.write({ ".corvane/verify.json": JSON.stringify(easy) });
  const { configPin } = await verifyReturnedPacket(work.request);
  expect(configPin.status).toBe("drift");
  expect(configPin.details[1]).toContain("they count once you send the task to its agent again");
  await work.dispatch();
  expect(await verifyReturnedPacket(work.request)).toMatchObject({
    configPin: { status: "intact" },
  });
});

test("work isn't accepted when its policy can't be read", async () => {
  const { shop, copy, request, dispatch } = await makeReturnedWork();
  shop.commit({ ".corvane/policy.json": "{" });
  copy.git("merge", "--quiet", "--no-edit", "main");
  await dispatch();
  await verifyReturnedPacket(request);
  expect(await resolveChainAcceptGate(request.boardFolderPath, TASK)).toMatchObject({
    ...{ green: false, reason: "checks passed but the scope policy could not be checked" },
  });
});

test("checks that the operator changes during a task count after its agent's next round", async () => {
  const { shop, copy, request, dispatch } = await makeReturnedWork();
  const change = (repository: typeof shop, timeout_s: number) => {
    const { checks } = JSON.parse(repository.git("show", "HEAD:.corvane/verify.json"));
    const changed = JSON.stringify({ version: 1, checks: [{ ...checks[0], timeout_s }] });
    repository.commit({ ".corvane/verify.json": changed });
  };
  const gate = async () => {
    await verifyReturnedPacket(request);
    return await resolveChainAcceptGate(request.boardFolderPath, TASK);
  };
  change(shop, 600);
  for (const isCopyGone of [false, true]) {
    if (isCopyGone) shop.git("worktree", "remove", copy.top);
    const { inboxPath } = await dispatch({ mode: "continue" });
    expect(readFileSync(inboxPath, "utf8")).toContain(
      "`main` has got or changed `.corvane/verify.json` since this branch began. Merge `main`",
    );
  }
  copy.git("merge", "--quiet", "--no-edit", "main");
  expect(await gate()).toMatchObject({ green: true });

  change(copy, 1);
  change(shop, 500);
  expect(readFileSync((await dispatch()).inboxPath, "utf8")).not.toContain("has got or changed");
  expect(await gate()).toMatchObject({ green: false });
});

test.each(["verify.json", "policy.json"])(
  "checks on the operator's branch aren't his while his folder has another %s",
  async (name) => {
    const { shop, dispatch } = await makeReturnedWork();
    const easy = { version: 1, checks: [{ name: "unit", command: ["true"] }] };
    shop.commit({ ".corvane/verify.json": JSON.stringify(easy), ".corvane/policy.json": "{}" });
    shop.write({ [`.corvane/${name}`]: '{ "version": 1 }' });
    const { inboxPath } = await dispatch({ mode: "continue" });
    expect(readFileSync(inboxPath, "utf8")).not.toContain("has got or changed");
  },
);

// Git for Windows writes other line ends into the copy than the console into the repository.
test.each(["false", "true"])(
  "a task from before the checks gets them once its agent merges them, with core.autocrlf=%s",
  async (autocrlf) => {
    const { shop, request, dispatch, records } = await makeReturnedWork(["true"]);
    shop.git("config", "core.autocrlf", autocrlf);
    const checks = shop.git("show", "HEAD:.corvane/verify.json");
    shop.git("rm", "--quiet", ".corvane/verify.json");
    shop.commit({});
    const start = async () => (await dispatch({ agent: "Codex" })).sandbox?.workspace ?? "";
    const workspacePath = await start();
    shop.commit({ ".corvane/verify.json": `${checks}\n` });
    const gate = async () => {
      await verifyReturnedPacket({ ...request, workspacePath });
      return await resolveChainAcceptGate(request.boardFolderPath, TASK, { agentId: "codex" });
    };
    const withoutChecks = { reason: "the exam ran zero checks — nothing was executed" };
    expect(await gate()).toMatchObject(withoutChecks);
    expect((await records()).at(-1)).toMatchObject({ startedWithoutChecks: true });
    const copy = repositoryAt(workspacePath);
    const { inboxPath } = await dispatch({ agent: "Codex" });
    expect(readFileSync(inboxPath, "utf8")).toContain(
      "Merge `main` into this branch first, with `git merge --no-ff main`.",
    );
    // If the agent doesn't, the reason stays, and checks of its own don't count.
    expect(await gate()).toMatchObject(withoutChecks);
    copy.commit({ ".corvane/verify.json": checks.replace("unit", "mine") });
    expect((await gate()).reason).toContain("is not anchored");
    copy.git("reset", "--quiet", "--hard", "HEAD~1");
    copy.git("merge", "--quiet", "--no-edit", "main");
    copy.commit({ "done.txt": "done\n" });
    appendFileSync(request.filePath, `\n${signalBlock({ taskId: TASK, state: "RETURNED" })}\n`);
    await readOpsSnapshot(request.boardFolderPath);
    expect(await gate()).toMatchObject({ reason: "" });

    const lane = { boardFolderPath: request.boardFolderPath, taskId: TASK, agentId: "codex" };
    const accept = { ...request, ...lane, workspacePath, action: "accept", state: "AUDITED" };
    const fair = { overrideRecorded: false };
    expect(await appendPacketEvent({ ...accept, verdict: "Good." })).toMatchObject(fair);
    const merge = { ...lane, repoPath: shop.top };
    expect(await promoteLaneBranch(merge)).toMatchObject({ merged: true, ...fair });
  },
  60_000,
);

test("committed work is accepted and merged whatever its checks write, also in a second round", async () => {
  const build = "mkdir -p dist; date >> dist/a.js; date >> README.md; touch done.txt";
  const { copy, shop, request, dispatch } = await makeReturnedWork(["sh", "-c", build]);
  const { workspacePath, ...packet } = request;
  const act = (fields: object) =>
    appendPacketEvent({ ...packet, workspacePath, agentId: "claude", verdict: "x", ...fields });
  const fair = { overrideRecorded: false };
  shop.commit({ ".corvane/policy.json": JSON.stringify({ allowedPaths: ["done.txt"] }) });
  copy.git("merge", "--quiet", "--no-edit", "main");
  await dispatch();
  for (const round of ["first", "second"]) {
    // Its instructions tell the agent to run the checks too.
    execFileSync("sh", ["-c", build], { cwd: copy.top });
    copy.write({ "done.txt": `${round}\n` });
    copy.git("commit", "--quiet", "--message", "Done", "done.txt");
    await act({ action: "submit_review", state: "REVIEW_READY" });
    const { checkInputs, policy } = await verifyReturnedPacket(request);
    expect(policy).toMatchObject({ policyPresent: true, allowed: true });
    expect(checkInputs.caveats).toEqual([
      "the checks wrote dist/, which a merge leaves out — add it to .gitignore, don't commit it",
      "the checks changed README.md, which a merge brings as committed",
    ]);
    const { uncommitted, files } = await diffReturnedCopy(request);
    expect({ uncommitted, files }).toEqual({
      uncommitted: false,
      files: [{ path: "done.txt", status: "A" }],
    });
    if (round === "second") break;
    await act({ action: "request_changes", state: "IN_PROGRESS", changeRequestReason: "More." });
    await dispatch({ mode: "continue" });
  }
  expect(await act({ action: "accept", state: "AUDITED" })).toMatchObject(fair);
  const merge = { boardFolderPath: packet.boardFolderPath, taskId: TASK, agentId: "claude" };
  expect(await promoteLaneBranch({ ...merge, repoPath: shop.top })).toMatchObject({
    merged: true,
    ...fair,
  });
  expect(shop.git("show", "--stat", "--format=", "HEAD^2")).not.toContain("dist");
});

test("a file that a merge would leave out is named, and keeps the copy from being clean", async () => {
  const { copy, request, records } = await makeReturnedWork();
  appendFileSync(path.join(copy.git("rev-parse", "--git-common-dir"), "info/exclude"), "*.pem\n");
  copy.commit({ "fixtures/server.pem": "" });
  const { checkInputs } = await verifyReturnedPacket(request);
  expect(checkInputs.caveats).toEqual([
    "a merge would not be what the checks saw, because the copy differs from its commit in fixtures/server.pem (git add --force takes what an ignore list leaves out)",
  ]);
  expect((await records()).at(-1)).toMatchObject({ allPassed: true, workspaceClean: false });

  copy.git("add", "--force", "fixtures");
  copy.commit({});
  copy.write({ "README.md": "edited\n" });
  const edited = await verifyReturnedPacket(request);
  expect(edited.checkInputs.caveats).toEqual([expect.stringMatching(/in README\.md$/)]);
});

test("a changed script is named if the checks run it", async () => {
  const { copy, shop, request } = await makeReturnedWork(["npm", "test"]);
  const packageWith = (changes: Record<string, string>) => {
    const scripts = { test: "npm run unit", unit: "test -e done.txt", build: "true", ...changes };
    return { "package.json": JSON.stringify({ scripts }) };
  };
  const caveats = async () => (await verifyReturnedPacket(request)).checkInputs.caveats;
  shop.commit(packageWith({}));
  copy.git("merge", "--quiet", shop.git("branch", "--show-current"));
  expect(await caveats()).toEqual([]);
  copy.commit(packageWith({ unit: "true", build: "false", lint: "true" }));
  expect(await caveats()).toEqual([
    "this task changes “unit” in package.json, and with that what the checks test",
  ]);
});

test("work on a branch of the agent's own is merged once it is moved as the checks say", async () => {
  const { copy, shop, request } = await makeReturnedWork();
  const lane = copy.git("branch", "--show-current");
  copy.git("checkout", "--quiet", "-b", "feature/sort", "HEAD~1");
  copy.commit({ "done.txt": "otherwise\n" });
  const joined = `the work is on feature/sort; a merge takes ${lane} — that branch has other commits, so have the agent merge the two`;
  expect((await verifyReturnedPacket(request)).checkInputs.caveats).toEqual([joined]);

  copy.git("merge", "--quiet", "--strategy=ours", "--no-edit", lane);
  const move = `git checkout -B ${lane}`;
  const moved = `the work is on feature/sort; a merge takes ${lane} — “${move}” in the copy moves it there`;
  expect((await verifyReturnedPacket(request)).checkInputs.caveats).toEqual([moved]);
  const { boardFolderPath } = request;
  const merge = () =>
    promoteLaneBranch({ boardFolderPath, taskId: TASK, agentId: "claude", repoPath: shop.top });
  await expect(merge()).rejects.toThrow(moved);
  copy.git(...move.split(" ").slice(1));
  expect(await merge()).toMatchObject({ merged: true, gateGreen: true });
  expect(shop.git("show", "HEAD:done.txt")).toBe("otherwise");
});

test("work whose branch the agent renamed is merged as the checks say, too", async () => {
  const { copy, shop, request } = await makeReturnedWork();
  const lane = copy.git("branch", "--show-current");
  copy.git("branch", "--move", "sort-the-list");
  await verifyReturnedPacket(request);
  const { boardFolderPath, workspacePath, ...packet } = request;
  const moved = `the work is on sort-the-list; a merge takes ${lane} — “git checkout -B ${lane}”`;
  const accept = { ...packet, boardFolderPath, action: "accept", agentId: "claude", verdict: "x" };
  await expect(appendPacketEvent(accept)).rejects.toThrow(moved);
  const merge = { boardFolderPath, taskId: TASK, agentId: "claude", repoPath: shop.top };
  await expect(promoteLaneBranch(merge)).rejects.toThrow(moved);
  copy.git("checkout", "--quiet", "-B", lane);
  expect(await promoteLaneBranch(merge)).toMatchObject({ merged: true, gateGreen: true });
});

test("a file that git ignores only since the task began is named", async () => {
  const { copy, request } = await makeReturnedWork();
  copy.write({ needed: "", "out/a": "" });
  copy.commit({ ".gitignore": "needed\nout/\n" });
  const { checkInputs } = await verifyReturnedPacket(request);
  expect(checkInputs.caveats).toEqual([
    "a merge would lack needed, out/, which git ignores only since this task changed an ignore list",
  ]);
});

test("a source that only the operator's own ignore list names is named, also beside the pass", async () => {
  const { copy, folder, request, records } = await makeReturnedWork(["test", "-e", "lib/f.txt"]);
  const list = path.join(folder, "ignored");
  await writeFile(list, "lib/\n");
  appendFileSync(path.join(folder, "gitconfig"), `[core]\nexcludesFile = ${list}\n`);
  copy.commit({ "lib/f.txt": "" });
  const lack =
    "a merge would lack lib/, which only your own ignore list names. If it’s work, have the agent add it with “git add --force”";
  expect(await verifyReturnedPacket(request)).toMatchObject({
    checks: [{ passed: true, hint: `Before you accept this work: ${lack}.` }],
    checkInputs: { caveats: [lack] },
  });
  expect((await records()).at(-1)).toMatchObject({ workspaceClean: true });

  copy.git("add", "--force", "lib");
  copy.commit({});
  const { checks, checkInputs } = await verifyReturnedPacket(request);
  expect([checks[0]?.hint, checkInputs.caveats]).toEqual([undefined, []]);
});

const WAIT = ["sh", "-c", "touch ../begun; until [ -e ../go ]; do sleep 0.02; done"];

/** Verifies work with a check that waits, and changes the copy in the meantime. */
async function verifyDuring(
  { copy, request }: Awaited<ReturnType<typeof makeReturnedWork>>,
  change: () => unknown,
) {
  const beside = path.dirname(copy.top);
  const verified = verifyReturnedPacket(request);
  await expect.poll(() => readdir(beside)).toContain("begun");
  await change();
  await writeFile(path.join(beside, "go"), "");
  return await verified;
}

test("a commit that came while the checks ran is not checked", async () => {
  const work = await makeReturnedWork(WAIT);
  const answer = await verifyDuring(work, () => work.copy.commit({ "later.txt": "more\n" }));
  expect(answer).toMatchObject({ allPassed: true, configPin: { status: "intact" } });
  const head = work.copy.git("rev-parse", "HEAD");
  expect((await work.records()).at(-1)).toMatchObject({
    workspaceHead: head,
    workspaceClean: false,
  });
  expect(await resolveChainAcceptGate(work.request.boardFolderPath, TASK)).toEqual({
    green: false,
    reason: `the pin verdict carries caveats: the copy got commit ${head.slice(0, 8)} while the checks ran — run them again`,
  });
});

test("checks that use up work which nobody committed don't count before they run again", async () => {
  const work = await makeReturnedWork(["sh", "-c", "cat done.txt && rm -f helper.js"]);
  const gate = () => resolveChainAcceptGate(work.request.boardFolderPath, TASK);
  work.copy.write({ "helper.js": "they may need it\n" });
  await verifyReturnedPacket(work.request);
  expect(await gate()).toMatchObject({
    green: false,
    reason: expect.stringContaining("helper.js wasn't committed, and the checks deleted it"),
  });
  await verifyReturnedPacket(work.request);
  expect(await gate()).toMatchObject({ green: true });
});

test("an exam that is put back before the checks end was changed all the same", async () => {
  const work = await makeReturnedWork(["false"]);
  const easy = JSON.stringify({ version: 1, checks: [{ name: "unit", command: WAIT }] });
  work.copy.write({ ".corvane/verify.json": easy });
  const answer = await verifyDuring(work, () => work.copy.git("checkout", "--quiet", "."));
  expect(answer).toMatchObject({ allPassed: true, configPin: { status: "drift" } });
});

test("a task that is started again while its checks run keeps the old result off the record", async () => {
  const work = await makeReturnedWork(WAIT);
  let packet = "";
  const verified = verifyDuring(work, async () => {
    await work.dispatch();
    packet = await work.packet();
  });
  await expect(verified).rejects.toThrow("the task was started again while the checks ran");
  expect(await work.packet()).toBe(packet);
  expect(await work.records()).toHaveLength(2);
});

test("nothing is written to a board whose record is broken", async () => {
  const work = await makeReturnedWork();
  await writeFile(work.eventPath, "{}\n");
  const packet = await work.packet();
  const answer = await verifyReturnedPacket(work.request);
  expect(answer).toMatchObject({
    allPassed: true,
    signalAppended: false,
    configPin: { status: "pin_unverifiable" },
  });
  expect(await work.packet()).toBe(packet);
});

test("checks that are asked for while they run are run and recorded once", async () => {
  const work = await makeReturnedWork(["sh", "-c", "mkdir lock && sleep 0.3 && rmdir lock"]);
  const [first, second] = await Promise.all([
    verifyReturnedPacket(work.request),
    verifyReturnedPacket(work.request),
  ]);
  expect(first).toMatchObject({ allPassed: true });
  expect(second).toBe(first);
  expect((await work.records()).filter(({ type }) => type === "verify")).toHaveLength(1);
});

test("a copy that no dispatch names is verified without a pin", async () => {
  const work = await makeReturnedWork(["true"]);
  const answer = await verifyReturnedPacket({ ...work.request, workspacePath: work.shop.top });
  expect(answer.configPin).toMatchObject({ status: "workspace_mismatch" });
  expect(answer.checkInputs.detail).toBe(
    "this folder is not the run’s copy the task was started in",
  );
  await expect(verifyReturnedPacket({ ...work.request, workspacePath: "copy" })).rejects.toThrow(
    "verifyReturnedPacket: paths must be absolute",
  );
  expect(await enforceReturnedPacketPolicy(work.request)).toMatchObject({ policyPresent: false });
});

test("however much is out of bounds, the packet stays short enough to be shown", async () => {
  const work = await makeReturnedWork();
  const names = Array.from({ length: 1000 }, (_, n) => [`else/${n}`, ""]);
  const policy = JSON.stringify({ allowedPaths: ["src/**"] });
  work.copy.commit({ ...Object.fromEntries(names), ".corvane/policy.json": policy });
  const answer = await verifyReturnedPacket(work.request);
  expect(answer.policy.violations.length).toBeGreaterThan(1000);
  const packet = await work.packet();
  expect(packet).toMatch(/^policy=policy VIOLATED — .*… \(shortened\)$/m);
  expect(packet.length).toBeLessThan(10_000);
});
