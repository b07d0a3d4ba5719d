/*
 * Holds the name check and git's ignore patterns to one verdict: the same two lists go through
 * `isSecretFile` and through real git with `EXCLUDE_BLOCK`, so a rule changed on one side only
 * fails here if it affects a listed name. The other cases cover dependency folders, names read
 * from a stream, and batches.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { isSecretFile } from "../../common/lib/secretFileNames.js";
import { inBatches } from "./firstCommitFiles.js";
import { dependencyFolderOf, EXCLUDE_BLOCK } from "./firstCommitRules.js";
import { createNameReader } from "./listedNames.js";
import { makeTestFolder, repositoryAt } from "./testing/testRepository.js";

const SECRET = [
  ".env",
  "config/.env.production",
  "id_ed25519",
  "keys/server.PEM",
  ".pem",
  ".ssh/id_rsa",
  "project/.aws/credentials",
  ".kube/config",
  "app/.docker/config.json",
  "service-account-prod.json",
  "Secrets.YML",
  ".netrc",
];
const KEPT = [
  ".env.example",
  ".env.Example",
  "id_rsa.pub",
  ".ssh/known_hosts",
  ".ssh/config",
  "deploy/.kube/config.yaml",
  ".docker/Dockerfile",
  "my-secrets.yml",
  ".envrc",
];

it("tells files that usually hold passwords or keys from templates and public halves", () => {
  // A backslash counts as a separator, and letters that merely fold to `s` or `k` must neither
  // pass as a template nor hide a secret folder.
  const lookAlikes = ["a\\.npmrc", ".env.\u017fample", ".\u212aube/config"];
  expect([...SECRET, ...lookAlikes].filter((name) => !isSecretFile(name))).toEqual([]);
  expect([...KEPT, ""].filter(isSecretFile)).toEqual([]);
});

it("git leaves out the same files", () => {
  const folder = makeTestFolder();
  const top = path.join(folder.path, "repository");
  mkdirSync(top);
  const repository = repositoryAt(top);
  repository.git("init");
  // Needed for names such as `Secrets.YML`, and for `.env.Example` to match its exception, on
  // systems where git minds letter case.
  repository.git("config", "core.ignoreCase", "true");
  writeFileSync(path.join(top, ".git", "info", "exclude"), EXCLUDE_BLOCK);
  const names = [...SECRET, ...KEPT, "node_modules/a/index.js", "src/index.js"];
  const ignored = execFileSync("git", ["-C", top, "check-ignore", "--stdin", "--no-index"], {
    input: names.join("\n"),
    encoding: "utf8",
  });
  expect(ignored.trim().split("\n")).toEqual([...SECRET, "node_modules/a/index.js"]);
  folder.remove();
});

it.each([
  ["app/node_modules/lib/index", "app/node_modules"],
  ["Node_Modules/a", "Node_Modules"],
  ["app/node_modules", null],
])("%s lies in the dependency folder %s", (name, folder) => {
  expect(dependencyFolderOf(name)).toBe(folder);
});

it("reads names across pieces, and says when one was too long to be read", () => {
  const names: string[] = [];
  const reader = createNameReader((name) => names.push(name));
  for (const piece of ["fi", "rst\0sec", "ond\0", `${"x".repeat(70_000)}`, "\0last"]) {
    reader.take(Buffer.from(piece));
  }
  // The 70,000-character name is dropped, hence false. `last` has no closing NUL, so the names are
  // compared only after `end()`.
  expect(reader.end()).toBe(false);
  expect(names).toEqual(["first", "second", "last"]);
});

it("gives git as many names at a time as a command line takes", async () => {
  const sizes: number[] = [];
  const run = async (names: readonly string[]) => {
    sizes.push(names.length);
    return { ok: true, value: "" } as const;
  };
  await inBatches(
    run,
    Array.from({ length: 100 }, () => "x".repeat(100)),
  );
  await inBatches(run, ["x".repeat(9000), "y"]);
  // Each name counts 101 with its separator: 79 make 7979, and one more would pass 8000. The
  // 9000-character name still runs, alone.
  expect(sizes).toEqual([79, 21, 1, 1]);
});
