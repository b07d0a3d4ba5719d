import { chmod, mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { afterEach, expect, it, vi } from "vitest";
import { makeFolder } from "../platform/testing/folders.js";
import { detectInstalledAgents } from "./agentDetect.js";
import { makeStandIn } from "./testing/standIn.js";

afterEach(() => vi.unstubAllEnvs());

it("finds the agent programs of a machine without running them", async () => {
  const home = await makeFolder();
  const bin = path.join(home, "bin");
  await mkdir(bin);
  vi.stubEnv("HOME", home);
  // The empty entry and `.` name no full path. Beside them and the still empty `bin`, nothing may
  // be found.
  vi.stubEnv("PATH", `:.:${bin}`);
  expect(detectInstalledAgents()).toEqual([]);

  const codex = await makeStandIn(bin, "codex");
  await mkdir(path.join(home, ".local", "bin"), { recursive: true });
  await writeFile(path.join(home, ".local", "bin", "claude"), "", { mode: 0o755 });
  await writeFile(path.join(home, ".local", "bin", "kimi"), "");
  expect(detectInstalledAgents()).toEqual(["claude", "codex"]);

  const others = await Promise.all(["kimi", "cursor"].map((name) => makeStandIn(bin, name)));
  expect(detectInstalledAgents()).toEqual(["claude", "codex", "cursor", "kimi"]);
  await Promise.all(others.map(({ program }) => chmod(program, 0o644)));
  expect(detectInstalledAgents()).toEqual(["claude", "codex"]);
  expect(await codex.wasStarted()).toBe(false);

  vi.stubEnv("PATH", "");
  expect(detectInstalledAgents()).toEqual(["claude"]);
});
