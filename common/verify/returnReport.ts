/** The report that a return names. Agents write "none" if there is none. */
export function reportNamedBy({ report }: { report?: string | null }): string | undefined {
  const name = report?.trim() ?? "";
  return name === "" || name.toLowerCase() === "none" ? undefined : name;
}

/** Any other file is work, even if its agent calls it the report. */
const DOCUMENT = /\.(?:md|markdown|txt|rst|adoc|pdf|docx|csv|log)$/i;

/**
 * Whether the report is all that the copy holds beyond its commit. `uncommitted` names files in it
 * that the commit doesn't have.
 */
export function isOnlyReport(
  returned: { report?: string | null } | undefined,
  copy: string,
  uncommitted: readonly string[],
): boolean {
  const report = returned && reportNamedBy(returned);
  if (report === undefined || uncommitted.length !== 1 || !DOCUMENT.test(report)) return false;
  const written = report.replaceAll("\\", "/");
  const folder = `${copy.replaceAll("\\", "/")}/`;
  const name = written.startsWith(folder) ? written.slice(folder.length) : written;
  return name.replace(/^(?:\.\/)+/, "") === uncommitted[0];
}
