/*
 * Puts `withoutForeignSettings` through real git repositories in a temporary folder. `shop` holds
 * the operator's branch, and `prepareWorkspace` makes a copy from it. A step changes one of the
 * two and then asks again: an empty list means that the copy's settings stay in use, the `-c` pair
 * that Codex leaves them out. In the first test the steps build on one another, so their order
 * matters; in the second, changes are undone before the next one.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, rmSync, symlinkSync, truncateSync } from "node:fs";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { prepareWorkspace } from "../copies/agentBridge.js";
import {
  makeTestFolder,
  makeTestRepository,
  repositoryAt,
} from "../repository/testing/testRepository.js";
import { withoutForeignSettings } from "./codexSettings.js";

test("Codex leaves out settings that an agent has committed, and no others", async () => {
  const folder = makeTestFolder();
  onTestFinished(() => folder.remove());
  const settings = ".codex/config.toml";
  const rules = ".codex/rules/default.rules";
  const shop = makeTestRepository(path.join(folder.path, "shop"), {
    [settings]: "model = 'a'\r\n",
    [rules]: "",
  });
  const make = async (task: string) => {
    const { workspace } = await prepareWorkspace(shop.top, "codex", task);
    return repositoryAt(workspace);
  };
  const copy = await make("TASK-1");
  // A function, since the answer has to come from the disk anew after a change.
  const options = () => withoutForeignSettings(copy.top);
  expect(await options()).toEqual([]);
  // The copy still has 'a'. That differs from the operator's branch now, but equals the commit at
  // which the copy began.
  shop.commit({ [settings]: "model = 'b'\n" });
  expect(await options()).toEqual([]);
  // Now it's the other way round: 'b' differs from the start, but equals the operator's branch.
  copy.write({ [settings]: "model = 'b'\n" });
  expect(await options()).toEqual([]);

  const refused = ["-c", `projects={'${copy.top}'={trust_level='untrusted'}}`];
  copy.write({ [settings]: "model = 'c'\n" });
  expect(await options()).toEqual(refused);
  // The text is right again, but a file is missing: one is found where both commits have two.
  copy.write({ [settings]: "model = 'b'\n" });
  rmSync(path.join(copy.top, rules));
  expect(await options()).toEqual(refused);
  // An added file counts as well: three are found against two.
  copy.write({ [rules]: "", ".codex/more.toml": "" });
  expect(await options()).toEqual(refused);
  rmSync(path.join(copy.top, ".codex"), { recursive: true });
  expect(await options()).toEqual([]);
  // With the folder gone from the operator's branch too, both sides would have no files if the
  // link to the empty `other` were followed, and would pass as equal. The refusal comes from the
  // link itself.
  shop.git("rm", "--quiet", "-r", ".codex");
  shop.commit({});
  mkdirSync(path.join(copy.top, "other"));
  symlinkSync("other", path.join(copy.top, ".codex"));
  expect(await options()).toEqual(refused);
});

test("a folder that other agents share counts as settings too, if a link leads there", async () => {
  const folder = makeTestFolder();
  onTestFinished(() => folder.remove());
  const skill = ".claude/skills/sort/SKILL.md";
  const shop = makeTestRepository(path.join(folder.path, "shop"), { [skill]: "a", "tools/a": "" });
  const link = (top: string, name: string, target: string) => {
    mkdirSync(path.join(top, ".codex"), { recursive: true });
    // Without `-n`, `ln` would follow an existing link to a folder and put the new link inside it.
    execFileSync("ln", ["-sfn", target, path.join(top, ".codex", name)]);
  };
  link(shop.top, "skills", "../.claude/skills");
  shop.commit({});
  const copy = repositoryAt((await prepareWorkspace(shop.top, "codex", "TASK-1")).workspace);
  const isLeftOut = async () => (await withoutForeignSettings(copy.top)).length > 0;
  // No link leads to `tools`, so work there doesn't count.
  copy.write({ "tools/a": "work" });
  expect(await isLeftOut()).toBe(false);
  // In turn: another text, an added file, 1 GiB where 64 MiB may be read, a skills link that leads
  // to another folder, and a link outside of the skills.
  for (const change of [
    () => copy.write({ [skill]: "b" }),
    () => copy.write({ ".claude/skills/more": "" }),
    () => truncateSync(path.join(copy.top, skill), 1024 ** 3),
    () => link(copy.top, "skills", "../tools"),
    () => link(copy.top, "config.toml", "../tools/a"),
  ]) {
    change();
    expect(await isLeftOut()).toBe(true);
    // `clean` removes what was added, and `checkout` brings back what was changed. `tools/a` isn't
    // named, so it keeps its change.
    copy.git("clean", "--quiet", "--force", "-d");
    copy.git("checkout", "--quiet", ".claude", ".codex");
    expect(await isLeftOut()).toBe(false);
  }
  // Codex could write such settings while it starts.
  for (const [name = "", target = ""] of [
    ["config.toml", "../tools/a"],
    ["rules", "../.claude/skills"],
  ]) {
    // After the merge the copy equals the operator's branch, and still its settings are left out:
    // links are accepted among the skills alone.
    link(shop.top, name, target);
    shop.commit({});
    copy.git("merge", "--quiet", "main");
    expect(await isLeftOut()).toBe(true);
    shop.git("rm", "--quiet", `.codex/${name}`);
    shop.commit({});
    copy.git("merge", "--quiet", "main");
    expect(await isLeftOut()).toBe(false);
  }
});
