import { mkdirSync, rmSync, symlinkSync } from "node:fs";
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
  const shop = makeTestRepository(path.join(folder.path, "shop"), {
    [settings]: "model = 'a'\r\n",
  });
  const make = async (task: string) => {
    const { workspace } = await prepareWorkspace(shop.top, "codex", task);
    return repositoryAt(workspace);
  };
  const copy = await make("TASK-1");
  const options = () => withoutForeignSettings(copy.top);
  expect(await options()).toEqual([]);
  shop.commit({ [settings]: "model = 'b'\n" });
  expect(await options()).toEqual([]);
  copy.write({ [settings]: "model = 'b'\n" });
  expect(await options()).toEqual([]);

  const refused = ["-c", `projects={'${copy.top}'={trust_level='untrusted'}}`];
  copy.write({ [settings]: "model = 'c'\n" });
  expect(await options()).toEqual(refused);
  copy.write({ [settings]: "model = 'b'\n", ".codex/more.toml": "" });
  expect(await options()).toEqual(refused);
  rmSync(path.join(copy.top, ".codex"), { recursive: true });
  expect(await options()).toEqual([]);
  mkdirSync(path.join(copy.top, "other"));
  symlinkSync("other", path.join(copy.top, ".codex"));
  expect(await options()).toEqual(refused);
});
