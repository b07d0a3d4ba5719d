/*
 * Checks, on environment objects built here instead of the real one, that npm's additions are
 * removed and the operator's own entries survive, and how `PATH` entries are mended.
 */
import { homedir } from "node:os";
import { delimiter, join } from "node:path";
import { expect, test } from "vitest";
import { leaveNpmEnvironment, mendPath } from "./npmEnvironment.js";

test("agents see the operator's environment, not the one of a package script", () => {
  const bin = (folder: string) => join(folder, "node_modules", ".bin");
  const gyp = join("npm", "run-script", "lib", "node-gyp-bin");
  // The first entry looks like npm's, and only its position after `gyp` keeps it. `gyp` is at
  // index 2, so the list is kept from index 3.
  const own = [bin("/home/me/agents"), "/usr/bin", bin("/home/me"), "/bin"];
  const kept = { HOME: "/home/me", NPM_TOKEN: "x", npm_token: "x", NPM_CONFIG_REGISTRY: "/x" };
  const environment: NodeJS.ProcessEnv = {
    ...kept,
    npm_package_name: "ostrand",
    npm_config_prefix: "/x",
    npm_execpath: "/x",
    INIT_CWD: "/work",
    NODE_ENV: "production",
    PATH: [bin("/work"), bin("/"), gyp, ...own].join(delimiter),
  };
  leaveNpmEnvironment(environment);
  expect(environment).toEqual({ ...kept, PATH: own.join(delimiter) });
  // A second call finds no `node-gyp-bin` folder left and must not cut the leading `.bin` folder.
  leaveNpmEnvironment(environment);
  expect(environment.PATH).toBe(own.join(delimiter));
});

// `~` expands only at the start of an entry, alone or before a slash.
test.each([
  [":/usr/bin::/bin:", "/usr/bin:/bin"],
  ["/bin:~/.dotnet/tools:~", `/bin:${homedir()}/.dotnet/tools:${homedir()}`],
  // No check runs with one of these.
  ["/bin:.:./node_modules/.bin:~other/bin:a~/b", "/bin:.:./node_modules/.bin:~other/bin:a~/b"],
])("PATH %s becomes %s", (written, mended) => {
  const environment: NodeJS.ProcessEnv = { PATH: written };
  mendPath(environment);
  expect(environment.PATH).toBe(mended);
});
