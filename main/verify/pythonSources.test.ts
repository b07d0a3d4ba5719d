/*
 * Tests importedElsewhereNote with real folders and a real python3, which has to be installed. For
 * each row, one folder plays the copy and gets the row's files, a second one holds an installed
 * `shop`, and PYTHONPATH leads to the second. The result is then either a note that names the
 * installed folder or null.
 */
import { mkdirSync } from "node:fs";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { makeTestFolder, repositoryAt } from "../repository/testing/testRepository.js";
import { importedElsewhereNote } from "./pythonSources.js";

const SRC = { "src/shop/__init__.py": "" };
const FLAT = { "shop/__init__.py": "" };
/**
 * The text mentions sys.path in prose, with no call, index or assignment after it, so it doesn't
 * count as a path that the project sets itself.
 */
const COMMENT = { ...SRC, "tests/conftest.py": '"""A folder added to sys.path."""' };
const MODULE: [string, ...string[]] = ["python3", "-m", "pytest"];

test.each<
  [what: string, files: Record<string, string>, command: typeof MODULE, own: string, notes: boolean]
>([
  ["installed from another folder", SRC, MODULE, "", true],
  ["installed elsewhere, whatever a comment says", COMMENT, MODULE, "", true],
  ["found through the check's own path", SRC, MODULE, "src:", false],
  [
    "found through the project's settings",
    { ...SRC, "pytest.ini": "pythonpath = src" },
    MODULE,
    "",
    false,
  ],
  ["in the folder where Python starts", FLAT, MODULE, "", false],
  ["where pytest alone doesn't look", FLAT, ["pytest"], "", true],
  ["where pytest looks, too", { ...FLAT, "conftest.py": "" }, ["pytest"], "", false],
  ["beside tests that are a package", { ...FLAT, "tests/__init__.py": "" }, ["pytest"], "", false],
  ["of no interest to another check", SRC, ["python3", "-m", "mypy"], "", false],
])("a package that is %s", async (_what, files, command, own, notes) => {
  const folder = makeTestFolder();
  onTestFinished(() => folder.remove());
  const [copy, installed] = ["copy", "mine"].map((name) => path.join(folder.path, name));
  if (!copy || !installed) throw new Error("no folders");
  for (const place of [copy, installed]) mkdirSync(place);
  repositoryAt(copy).write(files);
  repositoryAt(installed).write(FLAT);
  // `own` brings its own separator: "src:" gives `src:<installed>`, and Python searches the copy's
  // `src` first.
  const env = { PYTHONPATH: `${own}${installed}` };
  // The lookup has a time limit of its own, so the 1 ms given here doesn't cut it short.
  const note = await importedElsewhereNote(copy, { name: "unit", command, env, timeoutMs: 1 });
  expect(note).toEqual(
    notes ? expect.stringContaining(`unit imported shop from ${installed}/shop and not`) : null,
  );
});
