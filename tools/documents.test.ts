import { execFileSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";

const files = execFileSync("git", ["ls-files", "-co", "--exclude-standard"], { encoding: "utf8" });
const documents = files.split("\n").filter((file) => file.endsWith(".md"));

test.each(documents)("%s names no file that doesn't exist", (document) => {
  const text = readFileSync(document, "utf8");
  const linked = [...text.matchAll(/(?:\]\(|src(?:set)?=")(?!https?:)([^)"#]+)/g)]
    .map(([, target = ""]) => target)
    .filter((target) => !existsSync(join(dirname(document), target)));
  // In tables, a file's folder can stand beside its name.
  const named = [
    ...text.matchAll(
      /`((?:common|companions|docs|e2e|main|src|tools)\/[\w./-]+|[\w./-]+\.(?:tsx?|py))`/g,
    ),
  ]
    .map(([, name = ""]) => name)
    .filter((name) => !existsSync(name) && !`\n${files}`.includes(`/${name}\n`));
  expect([...linked, ...named]).toEqual([]);
});
