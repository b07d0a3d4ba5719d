/*
 * Asks mayStartPrograms about a real repository, first as git's own commands leave it, then with
 * one setting or hook more. The answer has to change from false to true through that one addition.
 */
import path from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import {
  makeTestFolder,
  makeTestRepository,
  type TestFolder,
  type TestRepository,
} from "../testing/testRepository.js";
import { mayStartPrograms } from "./ownPrograms.js";

let folder: TestFolder;
let repository: TestRepository;
const answer = () => mayStartPrograms(path.join(repository.top, ".git"));

beforeEach(() => {
  folder = makeTestFolder();
  repository = makeTestRepository(path.join(folder.path, "shop"), { "a.txt": "a" });
  // A remote and a branch section belong to the plain state, so their lines must pass PLAIN_LINE.
  repository.git("remote", "add", "origin", "https://example.com/shop.git");
  repository.git("config", "branch.main.remote", "origin");
});
afterEach(() => folder.remove());

it.each([
  ["core.fsmonitor", "./a"],
  ["core.hooksPath", "hooks"],
  ["core.sshCommand", "./a"],
  ["filter.a.clean", "./a"],
  ["include.path", "../a"],
  ["remote.origin.promisor", "true"],
  ["extensions.worktreeConfig", "true"],
])("sees that git can start programs through %s", async (name, value) => {
  // Without this, a repository that is refused from the start would pass too.
  expect(await answer()).toBe(false);
  // Either the new section is unknown, as with `filter`, or just the key, as with `promisor` under
  // a known remote.
  repository.git("config", name, value);
  expect(await answer()).toBe(true);
});

it("sees hooks, and takes for the worst what it can't read", async () => {
  repository.write({ ".git/hooks/pre-commit.sample": "" });
  expect(await answer()).toBe(false);
  // Even an empty hook counts, since only names are looked at.
  repository.write({ ".git/hooks/pre-commit": "" });
  expect(await answer()).toBe(true);
  // A missing hooks folder counts as empty; it is the unreadable config that gives true.
  expect(await mayStartPrograms(path.join(folder.path, "gone"))).toBe(true);
});
