/** The last part of a path, with slashes or backslashes. */
export function pathName(path: string): string {
  return partsOf(path.trim()).at(-1) ?? "";
}

/** The last two parts of a path, enough to tell copies of a folder apart. */
export function lastTwoPathParts(path: string): string {
  return partsOf(path).slice(-2).join("/") || path;
}

function partsOf(path: string): string[] {
  return path.split(/[\\/]/).filter((part) => part !== "");
}
