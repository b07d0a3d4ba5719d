/*
 * Fills a copy with ignored files of many kinds and asks `ignoredSources` twice which of them are
 * new sources, each time with another start of the checks. The operator's own list must be in
 * place before the copy is compared. The commit's only file ending is `.js`, so `old.txt`,
 * `lib.log` and `obj/main.o` can't count.
 */
import { appendFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import {
  makeTestFolder,
  makeTestRepository,
  repositoryAt,
} from "../repository/testing/testRepository.js";
import { prepareWorkspace } from "./agentBridge.js";
import { compareWithHead } from "./copyContent.js";
import { withCopyView } from "./copyView.js";
import { ignoredSources } from "./ignoredSources.js";

test("finds sources that only the operator's own ignore list names, and no output of tools", async () => {
  const folder = makeTestFolder();
  onTestFinished(() => folder.remove());
  const list = path.join(folder.path, "ignored");
  const names = "lib\n.idea\n*.log\nold.*\nobj/\ndist/\nout/\ntarget/\nnode_modules/\n";
  writeFileSync(list, names);
  appendFileSync(path.join(folder.path, "gitconfig"), `[core]\nexcludesFile = ${list}\n`);
  const shop = makeTestRepository(path.join(folder.path, "shop"), {
    ".gitignore": "out/\n",
    "src/a.js": "",
  });
  // The operator's folder has `dist/` too, so the one in the copy passes for the result of a
  // build.
  shop.write({ "dist/a.js": "" });
  const { workspace } = await prepareWorkspace(shop.top, "codex", "TASK-1");
  const copy = repositoryAt(workspace);
  copy.write({
    ...{ "lib/deep/b.js": "", "web/src/lib/c.js": "", "old.js": "" },
    ...{ ".idea/d.js": "", "lib.log": "", "old.txt": "", "obj/main.o": "", "obj/main": "" },
    // The operator has built this, too.
    "dist/a.js": "",
    "out/a.js": "",
    "target/CACHEDIR.TAG": "Signature: 8a477f597d28d172789f06886806bc55",
    "target/a.js": "",
    ...{ "node_modules/.package-lock.json": "", "node_modules/a/index.js": "" },
  });
  const commit = await copy.head();
  const find = async (began: number) =>
    await withCopyView({ folder: workspace, commit, origin: null }, async (view) =>
      ignoredSources(view, (await compareWithHead(view)).ignored, began),
    );
  // With a start one second ahead, all files are older than the checks. With one a minute ago,
  // they count as the checks' own.
  expect((await find(Date.now() + 1000)).sort()).toEqual(["lib/", "old.js", "web/src/lib/"]);
  expect(await find(Date.now() - 60_000)).toEqual([]);
});
