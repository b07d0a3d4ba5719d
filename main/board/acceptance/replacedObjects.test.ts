import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import { deflateSync } from "node:zlib";
import { expect, onTestFinished, test } from "vitest";
import { prepareWorkspace } from "../../copies/agentBridge.js";
import { readContentBeyond } from "../../copies/copyContent.js";
import {
  makeTestFolder,
  makeTestRepository,
  repositoryAt,
  type TestRepository,
} from "../../repository/testing/testRepository.js";
import { promoteLaneBranch } from "./mergeLane.js";
import { diffReturnedCopy } from "./returnedChanges.js";
import { makeReturnedWork, TASK } from "./testing/returnedWork.js";
import { verifyReturnedPacket } from "./verifyReturned.js";

/**
 * An agent that may commit can write among the repository's single objects. Git reads back whatever
 * lies under an object's name.
 */
function storedAt({ top, git }: TestRepository, revision: string) {
  const id = git("rev-parse", revision);
  const file = path.join(top, ".git/objects", id.slice(0, 2), id.slice(2));
  return {
    id,
    file,
    replace(type: string, content: string | Buffer): void {
      const bytes = Buffer.from(content);
      // What lies in a pack has none.
      if (existsSync(file)) renameSync(file, `${file}.kept`);
      mkdirSync(path.dirname(file), { recursive: true });
      writeFileSync(
        file,
        deflateSync(Buffer.concat([Buffer.from(`${type} ${bytes.length}\0`), bytes])),
      );
    },
    restore: () => renameSync(`${file}.kept`, file),
  };
}

/** The stored form of a folder that holds one file. */
const folderOf = (name: string, id: string) =>
  Buffer.concat([Buffer.from(`100644 ${name}\0`), Buffer.from(id, "hex")]);

async function returnedWork() {
  const work = await makeReturnedWork(["grep", "-q", "sorted", "part/list.txt"]);
  const { request, shop, copy } = work;
  const lane = { boardFolderPath: request.boardFolderPath, taskId: TASK, agentId: "claude" };
  const merge = () => promoteLaneBranch({ ...lane, repoPath: shop.top });
  copy.commit({ "part/list.txt": "sorted\n" });
  return { ...work, merge, head: shop.git("rev-parse", "HEAD") };
}

test("a merge brings the text that was checked, whatever has taken its place since", async () => {
  const { request, shop, merge } = await returnedWork();
  expect(await verifyReturnedPacket(request)).toMatchObject({ allPassed: true });
  const { file, replace } = storedAt(shop, `cv/claude/${TASK}:part/list.txt`);
  replace("blob", "worse\n");
  // Checks can ask git for the file too.
  expect(await verifyReturnedPacket(request)).toMatchObject({ allPassed: true });
  expect(existsSync(file)).toBe(false);
  replace("blob", "worse\n");
  // The agent does it again while the merge is under way.
  copyFileSync(file, `${shop.top}-worse`);
  const again = `#!/bin/sh\nmkdir -p '${path.dirname(file)}'\ncp '${shop.top}-worse' '${file}'\n`;
  shop.write({ ".git/hooks/pre-merge-commit": again });
  chmodSync(path.join(shop.top, ".git/hooks/pre-merge-commit"), 0o755);
  expect(await merge()).toMatchObject({ merged: true, gateGreen: true });
  expect(shop.git("show", "HEAD:part/list.txt")).toBe("sorted");
  expect(readFileSync(path.join(shop.top, "part/list.txt"), "utf8")).toBe("sorted\n");
  // Older versions of git prefer the packs, but newer ones would have written this file.
  expect(existsSync(file)).toBe(false);
});

test("a text that was replaced before Ostrand saw it isn't merged", async () => {
  const { request, shop, merge, head } = await returnedWork();
  const list = storedAt(shop, `cv/claude/${TASK}:part/list.txt`);
  list.replace("blob", "worse\n");
  await expect(merge()).rejects.toThrow(
    "Nothing was merged: git no longer has part/list.txt as committed",
  );
  expect(shop.git("rev-parse", "HEAD")).toBe(head);
  expect(shop.git("status", "--porcelain")).toBe("");
  list.restore();
  await verifyReturnedPacket(request);
  expect(await merge()).toMatchObject({ merged: true, gateGreen: true });
});

test("nor is one of an earlier commit, which would come with the history", async () => {
  const { shop, copy, merge } = await returnedWork();
  const earlier = storedAt(shop, `cv/claude/${TASK}:part/list.txt`);
  copy.commit({ "part/list.txt": "sorted twice\n" });
  earlier.replace("blob", "worse\n");
  await expect(merge()).rejects.toThrow(
    `Nothing was merged: git no longer has object ${earlier.id.slice(0, 8)} as committed`,
  );
});

test("checks don't count for a commit that only seemed to hold the copy's files", async () => {
  const { request, shop, copy, merge } = await returnedWork();
  copy.commit({ "part/list.txt": "worse\n" });
  const part = storedAt(shop, `cv/claude/${TASK}:part`);
  copy.write({ "part/list.txt": "sorted\n" });
  copy.git("add", ".");
  part.replace("tree", folderOf("list.txt", copy.git("hash-object", "part/list.txt")));
  expect(copy.git("status", "--porcelain")).toBe("");

  const checked = await verifyReturnedPacket(request);
  expect(checked.checkInputs?.caveats).toEqual([
    expect.stringContaining("no longer has part as committed"),
  ]);
  await expect(diffReturnedCopy(request)).rejects.toThrow("no longer has part as committed");
  part.restore();
  await expect(merge()).rejects.toThrow("promotion requires verified work");
});

test("nor can a folder seem to hold other files that the task didn't change, such as that of the tests", async () => {
  const folder = makeTestFolder();
  onTestFinished(() => folder.remove());
  const shop = makeTestRepository(path.join(folder.path, "shop"), { "tests/run.txt": "strict\n" });
  const { workspace } = await prepareWorkspace(shop.top, "codex", "TASK-1");
  const copy = repositoryAt(workspace);
  copy.write({ "tests/run.txt": "lax\n" });
  copy.git("add", ".");
  const lax = folderOf("run.txt", copy.git("hash-object", "tests/run.txt"));
  storedAt(shop, "HEAD:tests").replace("tree", lax);
  const changes = await readContentBeyond({
    folder: workspace,
    commit: await shop.head(),
    origin: null,
  });
  expect(changes).toMatchObject([{ name: "tests/run.txt" }]);
});

test("no copy is made with checks that were replaced, whichever commit brought them", async () => {
  const folder = makeTestFolder();
  onTestFinished(() => folder.remove());
  const shop = makeTestRepository(path.join(folder.path, "shop"), {
    ".corvane/verify.json": `{ "version": 1, "checks": [] }\n`,
  });
  const make = () => prepareWorkspace(shop.top, "codex", "TASK-1", { isNew: true });
  shop.commit({ "later.txt": "later\n" });
  const checks = storedAt(shop, "HEAD:.corvane/verify.json");
  checks.replace("blob", "{}\n");
  await expect(make()).rejects.toThrow("no longer has .corvane/verify.json as committed");
  checks.restore();
  expect(await make()).toMatchObject({ created: true });
});
