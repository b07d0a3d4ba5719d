/** The last part of a path of either kind, as its folder is called. */
export function pathName(path: string): string {
  return /([^\\/]*)[\\/]*$/.exec(path.trim())?.[1] ?? "";
}
