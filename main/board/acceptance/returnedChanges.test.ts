import { existsSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { appendBoardEventLine } from "../../record/appendEvent.js";
import { makeTestRepository } from "../../repository/testing/testRepository.js";
import { dispatchOf, pinOf } from "../lanes/testing/chain.js";
import { diffReturnedCopy, enforceReturnedPacketPolicy } from "./returnedChanges.js";
import { makeReturnedWork } from "./testing/returnedWork.js";
import { verifyReturnedPacket } from "./verifyReturned.js";

const NO_SECRETS = JSON.stringify({ deniedPaths: ["secrets/**"] });

test("pushing its branch doesn't hide an agent's commits", async () => {
  const { copy, request, folder, dispatch } = await makeReturnedWork();
  const server = makeTestRepository(path.join(folder, "server"));
  server.git("checkout", "--quiet", "--detach");
  copy.commit({ "secrets/key": "x\n", ".corvane/policy.json": NO_SECRETS });
  copy.git("remote", "add", "origin", server.top);
  copy.git("push", "--quiet", "--set-upstream", "origin", "HEAD");
  // A second dispatch doesn't change where the lane began.
  await dispatch();

  const { files } = await diffReturnedCopy(request);
  expect(files.map((file) => file.path)).toContain("secrets/key");
  const violation = { kind: "denied_path", path: "secrets/key" };
  expect((await enforceReturnedPacketPolicy(request)).violations).toMatchObject([violation]);
  expect((await verifyReturnedPacket(request)).policy.violations).toMatchObject([violation]);
});

test("the operator's newer commits don't count as the agent's work, but commits that only claim to be his do", async () => {
  const { copy, shop, request } = await makeReturnedWork();
  shop.commit({ "secrets/own": "x\n", "README.md": "newer\n", ".corvane/policy.json": NO_SECRETS });
  copy.git("merge", "--quiet", "--no-edit", "main");
  const names = async () => (await diffReturnedCopy(request)).files.map((file) => file.path);
  // He goes on writing in a file that he has committed, and that the agent got from his branch.
  shop.write({ "README.md": "newest\n" });
  expect(await names()).toEqual(["done.txt"]);
  expect(await enforceReturnedPacketPolicy(request)).toMatchObject({ changedFileCount: 1 });

  copy.commit({ "secrets/planted": "x\n" });
  copy.git("update-ref", "refs/heads/main", "HEAD");
  expect(await names()).toEqual(["done.txt", "secrets/planted"]);
  await expect(enforceReturnedPacketPolicy(request)).rejects.toThrow(
    /^main holds commits of this task that your folder lacks, .* “git reset --soft \w{8}” moves it back/,
  );
  shop.git("reset", "--quiet");
  expect(await names()).toEqual(["done.txt", "secrets/planted"]);
  shop.git("reset", "--quiet", "--hard");
  shop.write({ "secrets/planted": "edited\n" });
  shop.git("add", ".");
  await expect(enforceReturnedPacketPolicy(request)).rejects.toThrow(
    "secrets/planted differs between your branch and your folder: commit or restore it, then check again",
  );
});

test("what a merge would undo of the operator's own work is shown and judged", async () => {
  const { copy, shop, request } = await makeReturnedWork();
  shop.commit({ "README.md": "mended\n", "secrets/key": "new\n" });
  copy.git("merge", "--quiet", "--no-edit", "--strategy=ours", "main");
  copy.commit({ ".corvane/policy.json": NO_SECRETS });
  const { files, patch } = await diffReturnedCopy(request);
  expect(files).toContainEqual({ path: "README.md", status: "M" });
  expect(patch).toContain("\n-mended\n");
  shop.git("checkout", "--quiet", "-b", "release-1");
  expect(await diffReturnedCopy(request)).toMatchObject({ into: "release-1", madeOn: "main" });
  expect((await enforceReturnedPacketPolicy(request)).violations).toMatchObject([
    { path: "secrets/key", detail: expect.stringMatching(/^a merge into release-1 would change/) },
  ]);
});

test("changes of the operator after a merge don't count as the agent's", async () => {
  const { copy, shop, request } = await makeReturnedWork();
  shop.commit({ "secrets/key": "1\n", "secrets/own": "1\n", ".corvane/policy.json": NO_SECRETS });
  copy.git("merge", "--quiet", "--no-edit", "main");
  shop.write({ ".gitignore": "secrets/own\n" });
  shop.git("rm", "--quiet", "--cached", "secrets/own");
  shop.commit({ "secrets/key": "2\n" });
  expect(await enforceReturnedPacketPolicy(request)).toMatchObject({ allowed: true });
  copy.git("merge", "--quiet", "--no-edit", "main");
  expect(await enforceReturnedPacketPolicy(request)).toMatchObject({ allowed: true });
});

test("an untouched copy shows no change, whatever the repository's branch is called", async () => {
  const { copy, shop, request } = await makeReturnedWork();
  shop.git("branch", "--move", "trunk");
  copy.git("reset", "--quiet", "--hard", "HEAD~1");
  expect((await diffReturnedCopy(request)).files).toEqual([]);
});

test("a policy isn't checked when the record can't confirm the lane's start", async () => {
  const { eventPath, request } = await makeReturnedWork();
  await writeFile(eventPath, "{}\n");
  expect(await enforceReturnedPacketPolicy(request)).toMatchObject({
    allowed: false,
    error: expect.stringMatching(/^event chain broken at line/),
  });
});

test.each([
  ["a setting that starts a program", (trace: string) => ({ fsmonitor: `touch '${trace}'` })],
  [
    "a section of its own",
    (trace: string) => ({ [`eol = lf\n[diff]\nexternal = touch '${trace}'\n[core]\neol`]: "lf" }),
  ],
])("git takes no orders from a received record: %s", async (_, core) => {
  const { folder, shop, request } = await makeReturnedWork();
  const [trace, written] = [path.join(folder, "trace"), path.join(folder, "written")];
  shop.write({ "README.md": "edited\n" });
  const pin = {
    ...pinOf(shop.top),
    sandboxHeadCommit: `--output=${written}`,
    checkout: { core: core(trace), filters: {}, attributes: "", sparse: null },
  };
  const { boardFolderPath } = request;
  await appendBoardEventLine(boardFolderPath, dispatchOf("TASK-0043", "codex", { pin }));
  const theirs = { boardFolderPath, taskId: "TASK-0043", workspacePath: shop.top };
  expect((await diffReturnedCopy(theirs)).uncommitted).toBe(true);
  expect([trace, written].filter((file) => existsSync(file))).toEqual([]);
});
