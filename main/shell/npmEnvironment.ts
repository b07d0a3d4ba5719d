import { delimiter, join } from "node:path";

/**
 * Removes what `npm start` added to the environment. Agents inherit it, and would otherwise use
 * this project's compiler and test runner in the operator's repository, or leave out its
 * development packages when installing.
 */
export function leaveNpmEnvironment(environment = process.env): void {
  delete environment.NODE_ENV;
  for (const name of Object.keys(environment)) {
    if (name.toLowerCase().startsWith("npm_")) delete environment[name];
  }
  // npm adds its folders at the beginning. Later ones are the operator's own.
  const folders = environment.PATH?.split(delimiter) ?? [];
  const first = folders.findIndex((folder) => !isAddedByNpm(folder));
  if (first > 0) environment.PATH = folders.slice(first).join(delimiter);
}

function isAddedByNpm(folder: string): boolean {
  return folder.endsWith(join("node_modules", ".bin")) || folder.endsWith("node-gyp-bin");
}
