/** Loaded before the application, this makes it take the machine for a Mac. */
import childProcess from "node:child_process";
import { syncBuiltinESMExports } from "node:module";
import { join } from "node:path";
// Loads the part that is made for the real system.
import "@napi-rs/keyring";

Object.defineProperty(process, "platform", { value: "darwin" });

const { spawn } = childProcess;
childProcess.spawn = (program, ...rest) =>
  spawn(program === "/usr/bin/open" ? join(process.env.HOME, "bin", "open") : program, ...rest);
syncBuiltinESMExports();
