import { homedir } from "node:os";
import { delimiter, join } from "node:path";

/**
 * Removes what `npm start` added to the environment. Agents inherit it, and would otherwise use
 * this project's compiler and test runner in the operator's repository, or leave out its
 * development packages when installing.
 */
export function leaveNpmEnvironment(environment = process.env): void {
  delete environment.NODE_ENV;
  for (const name of Object.keys(environment)) {
    if (SET_BY_NPM.test(name)) delete environment[name];
  }
  const folders = environment.PATH?.split(delimiter) ?? [];
  const other = folders.findIndex((folder) => !isLikeNpms(folder));
  // npm adds its folders at the beginning, this one last. Later ones are the operator's own, even if
  // they look the same.
  const last = folders.slice(0, other).findLastIndex((folder) => folder.endsWith(LAST_OF_NPM));
  if (last >= 0) environment.PATH = folders.slice(last + 1).join(delimiter);
}

/**
 * Takes empty entries off `PATH`, and reads `~` in it as bash does. Terminals don't complain about either,
 * but no check runs with an entry that depends on its folder.
 */
export function mendPath(environment = process.env): void {
  if (environment.PATH === undefined) return;
  const folders = environment.PATH.split(delimiter).filter((folder) => folder !== "");
  const full = folders.map((folder) => folder.replace(/^~(?=\/|$)/, () => homedir()));
  environment.PATH = full.join(delimiter);
}

/**
 * The last one is this project's folder. Others are the operator's own, such as `NPM_TOKEN`. So are npm's
 * settings in capitals, which npm reads but doesn't write.
 */
const SET_BY_NPM =
  /^(?:npm_(?:config_|package_|lifecycle_|(?:command|execpath|node_execpath)$)|INIT_CWD$)/;

const LAST_OF_NPM = "node-gyp-bin";

function isLikeNpms(folder: string): boolean {
  return folder.endsWith(join("node_modules", ".bin")) || folder.endsWith(LAST_OF_NPM);
}
