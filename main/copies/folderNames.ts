/** The folders that contain a file, each with a slash at its end. The top of the copy is empty. */
export function foldersAround(name: string): string[] {
  const folders = [""];
  for (let at = name.indexOf("/"); at !== -1; at = name.indexOf("/", at + 1)) {
    folders.push(name.slice(0, at + 1));
  }
  return folders;
}

/** The names, where possible as the outermost folders that hold none of the others. */
export function inWholeFolders(names: Iterable<string>, others: Iterable<string>): string[] {
  const shared = new Set(["", ...[...others].flatMap(foldersAround)]);
  const whole = new Set<string>();
  for (const name of names) {
    whole.add(foldersAround(name).find((folder) => !shared.has(folder)) ?? name);
  }
  return [...whole];
}
