import { existsSync, readdirSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";

const NOT_OURS = ["node_modules", "build", ".git"];
/** Git would refuse to list them in a download, and in a folder of another account. */
const files = readdirSync(".", { withFileTypes: true })
  .filter(({ name }) => !NOT_OURS.includes(name))
  .flatMap((entry) => (entry.isDirectory() ? filesBelow(entry.name) : entry.name));
const documents = files.filter((file) => file.endsWith(".md"));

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
    .filter((name) => !existsSync(name) && !files.some((file) => file.endsWith(`/${name}`)));
  expect([...linked, ...named]).toEqual([]);
});

function filesBelow(folder: string): string[] {
  const names = readdirSync(folder, { recursive: true, encoding: "utf8" });
  return names.map((name) => `${folder}/${name.replaceAll("\\", "/")}`);
}
