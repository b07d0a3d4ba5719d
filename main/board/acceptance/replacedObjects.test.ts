import { mkdirSync, renameSync, writeFileSync } from "node:fs";
import path from "node:path";
import { deflateSync } from "node:zlib";
import { expect, onTestFinished, test, vi } from "vitest";
import { prepareWorkspace } from "../../copies/agentBridge.js";
import { readContentBeyond } from "../../copies/copyContent.js";
import {
  makeTestFolder,
  makeTestRepository,
  repositoryAt,
  type TestRepository,
} from "../../repository/testing/testRepository.js";
import { promoteLaneBranch } from "./acceptedMerge.js";
import { diffReturnedCopy } from "./copyReview.js";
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
      renameSync(file, `${file}.kept`);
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

test("a text that was replaced after its checks isn't merged", async () => {
  const { request, shop, merge, head } = await returnedWork();
  expect(await verifyReturnedPacket(request)).toMatchObject({ allPassed: true });
  const list = storedAt(shop, `cv/claude/${TASK}:part/list.txt`);
  list.replace("blob", "worse\n");
  await expect(merge()).rejects.toThrow(
    "Nothing was merged: what git has stored for part/list.txt isn't what was committed",
  );
  expect(shop.git("rev-parse", "HEAD")).toBe(head);
  expect(shop.git("status", "--porcelain")).toBe("");
  list.restore();
  expect(await merge()).toMatchObject({ merged: true, gateGreen: true });

  // What was merged lies where no agent can write.
  list.replace("blob", "worse\n");
  expect(shop.git("show", "HEAD:part/list.txt")).toBe("sorted");
});

test("nor is one that is away whenever Ostrand looks for it", async () => {
  const { request, shop, merge, folder } = await returnedWork();
  await verifyReturnedPacket(request);
  const list = storedAt(shop, `cv/claude/${TASK}:part/list.txt`);
  list.replace("blob", "worse\n");
  const lookedFor = `case "$*" in *--batch-check*) mv "${list.file}" "${list.file}.away" 2>/dev/null;; esac`;
  const afterwards = `[ ! -e "${list.file}.away" ] || mv "${list.file}.away" "${list.file}"`;
  const script = `#!/bin/sh\n${lookedFor}\nPATH="\${PATH#*:}" git "$@"\nend=$?\n${afterwards}\nexit $end\n`;
  mkdirSync(path.join(folder, "bin"));
  writeFileSync(path.join(folder, "bin/git"), script, { mode: 0o755 });
  vi.stubEnv("PATH", `${path.join(folder, "bin")}:${process.env.PATH}`);
  onTestFinished(() => void vi.unstubAllEnvs());
  await expect(merge()).rejects.toThrow("part/list.txt");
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
  expect(checked.checkInputs?.caveats).toEqual([expect.stringContaining("stored for part isn't")]);
  await expect(diffReturnedCopy(request)).rejects.toThrow("stored for part isn't");
  part.restore();
  await expect(merge()).rejects.toThrow("promotion requires verified work");
});

test("nor can a folder be replaced that the task didn't change, such as that of the tests", async () => {
  const folder = makeTestFolder();
  onTestFinished(() => folder.remove());
  const shop = makeTestRepository(path.join(folder.path, "shop"), { "tests/run.txt": "strict\n" });
  const { workspace } = await prepareWorkspace(shop.top, "codex", "TASK-1");
  const copy = repositoryAt(workspace);
  copy.write({ "tests/run.txt": "lax\n" });
  copy.git("add", ".");
  const lax = folderOf("run.txt", copy.git("hash-object", "tests/run.txt"));
  storedAt(shop, "HEAD:tests").replace("tree", lax);
  expect(copy.git("status", "--porcelain")).toBe("");
  const changes = readContentBeyond({ folder: workspace, commit: await shop.head() });
  await expect(changes).rejects.toThrow("stored for tests isn't what was committed");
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
  await expect(make()).rejects.toThrow("stored for .corvane/verify.json isn't what was committed");
  checks.restore();
  expect(await make()).toMatchObject({ created: true });
});
