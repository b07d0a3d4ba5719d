import { delimiter, join } from "node:path";

/**
 * Takes out what `npm start` adds, once the application knows its own mode from it. Agents inherit
 * this environment: they would run this project's compiler and test runner in the operator's
 * repository, and install its packages without those for development.
 */
export function leaveNpmEnvironment(environment = process.env): void {
  delete environment.NODE_ENV;
  for (const name of Object.keys(environment)) {
    if (name.toLowerCase().startsWith("npm_")) delete environment[name];
  }
  // npm puts its folders first. One that comes later is the operator's own.
  const folders = environment.PATH?.split(delimiter) ?? [];
  const first = folders.findIndex((folder) => !isAddedByNpm(folder));
  if (first > 0) environment.PATH = folders.slice(first).join(delimiter);
}

function isAddedByNpm(folder: string): boolean {
  return folder.endsWith(join("node_modules", ".bin")) || folder.endsWith("node-gyp-bin");
}
