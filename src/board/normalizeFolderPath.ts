/**
 * Normalizes a board folder's path for comparison. Upper and lower case differ, except in Windows
 * paths.
 */
export function normalizeFolderPath(path: string): string {
  const slashed = path.replaceAll("\\", "/");
  let end = slashed.length;
  while (slashed.charAt(end - 1) === "/") end -= 1;
  const folder = slashed.slice(0, end);
  return /^(?:[a-z]:|\/\/)/i.test(folder) ? folder.toLowerCase() : folder;
}
