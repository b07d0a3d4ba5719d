/** The last part of a path of either kind, as its folder is called. */
export function pathName(path: string): string {
  return partsOf(path.trim()).at(-1) ?? "";
}

/** Enough of a path to tell copies apart. */
export function lastTwoPathParts(path: string): string {
  return partsOf(path).slice(-2).join("/") || path;
}

function partsOf(path: string): string[] {
  return path.split(/[\\/]/).filter((part) => part !== "");
}
