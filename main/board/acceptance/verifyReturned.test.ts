import { rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { resolveChainAcceptGate } from "./acceptGate.js";
import { makeReturnedWork, TASK } from "./testing/returnedWork.js";
import { enforceReturnedPacketPolicy, verifyReturnedPacket } from "./verifyReturned.js";

test("work that passes its checks is on the record, and the gate opens for it", async () => {
  const work = await makeReturnedWork();
  const head = work.copy.git("rev-parse", "HEAD");
  const answer = await verifyReturnedPacket(work.request);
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
    "id,type,taskId,workspace,allPassed,summary,policyPresent,policyAllowed,pinStatus,pinDetails,checkCount,failCount,infraCount,workspaceHead,workspaceClean,checkInputs,at,chainPrev,chainPosition,chainHash",
  );
  const packet = await work.packet();
  expect(packet).toContain("\nState: IN_PROGRESS\n");
  expect(packet).toContain(
    "action=verify\nverdict=verification passed — unit:pass | exam intact (configs match the dispatch pin)\n",
  );
  const gate = await resolveChainAcceptGate(work.request.boardFolderPath, TASK);
  expect(gate).toMatchObject({ green: true, verifiedHead: head });
});

test("a changed or missing exam shows, and is recorded all the same", async () => {
  const work = await makeReturnedWork(["false"]);
  const exam = path.join(work.copy.top, ".corvane/verify.json");
  await writeFile(exam, JSON.stringify({ version: 1, checks: [{ name: "x", command: ["true"] }] }));
  const changed = await verifyReturnedPacket(work.request);
  expect(changed).toMatchObject({ allPassed: true, configPin: { status: "drift" } });
  expect(changed.configPin.details[0]).toMatch(
    /^verify.json CHANGED after dispatch \(pinned \w{12}…/,
  );
  await rm(exam);
  const missing = await verifyReturnedPacket(work.request);
  expect(missing.summary).toMatch(/^verify config unloadable — /);
  expect(missing.configPin.details).toEqual(["verify.json REMOVED after dispatch"]);
  const records = await work.records();
  expect(records.slice(1)).toMatchObject([{ pinStatus: "drift" }, { checkCount: 0 }]);
});

test.each(["an edit that git was told to ignore", "a new file that a setting hides"])(
  "a copy isn't clean with %s",
  async (hidden) => {
    const { copy, request, records } = await makeReturnedWork();
    if (hidden.startsWith("an edit")) copy.git("update-index", "--assume-unchanged", "README.md");
    else copy.git("config", "status.showUntrackedFiles", "no");
    copy.write({ [hidden.startsWith("an edit") ? "README.md" : "new.txt"]: "more\n" });
    await verifyReturnedPacket(request);
    expect((await records()).at(-1)).toMatchObject({ allPassed: true, workspaceClean: false });
  },
);

test("a task that is started again while its checks run keeps the old result off the record", async () => {
  const wait = ["sh", "-c", "touch begun; until [ -e go ]; do sleep 0.02; done"];
  const work = await makeReturnedWork(wait);
  const verified = verifyReturnedPacket(work.request);
  await expect.poll(() => work.copy.git("status", "--porcelain")).toContain("begun");
  await work.dispatch();
  const packet = await work.packet();
  work.copy.write({ go: "" });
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

test("a copy that no dispatch names is judged without a pin", async () => {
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
