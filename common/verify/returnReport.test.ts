/*
 * Checks, row by row, when a named report accounts for everything uncommitted in the copy at
 * `/work/copy`.
 */
import { expect, test } from "vitest";
import { isOnlyReport } from "./returnReport.js";

// `/work/copy-2` isn't cut off as the copy's folder, because that is compared with its closing
// slash. `src/sort.ts` fails by its extension.
test.each<[report: string | undefined, uncommitted: string[], boolean]>([
  ["docs/audit.md", ["docs/audit.md"], true],
  [" ./docs/audit.md ", ["docs/audit.md"], true],
  ["/work/copy/docs/audit.md", ["docs/audit.md"], true],
  ["docs/audit.md", ["docs/audit.md", "list.txt"], false],
  ["docs/audit.md", ["list.txt"], false],
  ["docs/audit.md", [], false],
  ["/work/copy-2/docs/audit.md", ["docs/audit.md"], false],
  ["src/sort.ts", ["src/sort.ts"], false],
  ["none", ["none"], false],
  [undefined, ["docs/audit.md"], false],
])("with the report %s, uncommitted %j hold nothing else: %s", (report, uncommitted, isOnly) => {
  expect(isOnlyReport({ report }, "/work/copy", uncommitted)).toBe(isOnly);
});
