import { delimiter, join } from "node:path";
import { expect, test } from "vitest";
import { leaveNpmEnvironment } from "./npmEnvironment.js";

test("agents see the operator's environment, not the one of a package script", () => {
  const bin = (folder: string) => join(folder, "node_modules", ".bin");
  const gyp = join("npm", "run-script", "lib", "node-gyp-bin");
  const own = [bin("/home/me/agents"), "/usr/bin", bin("/home/me"), "/bin"];
  const environment: NodeJS.ProcessEnv = {
    npm_package_name: "ostrand",
    NPM_CONFIG_PREFIX: "/x",
    NODE_ENV: "production",
    HOME: "/home/me",
    PATH: [bin("/work"), bin("/"), gyp, ...own].join(delimiter),
  };
  leaveNpmEnvironment(environment);
  expect(environment).toEqual({ HOME: "/home/me", PATH: own.join(delimiter) });
  leaveNpmEnvironment(environment);
  expect(environment.PATH).toBe(own.join(delimiter));
});
