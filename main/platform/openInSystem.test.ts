/*
 * Checks how addresses and paths are handed to the system's own programs. On Linux, a script named
 * xdg-open is put first on PATH; it records its arguments and ends with a chosen code, so the
 * whole way from address to result runs without a browser. The commands for the other systems are
 * only built and compared, never started.
 */
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { besideCommand, openAddress, openCommand, openPath, showCommand } from "./openInSystem.js";

let folder = "";
/**
 * Read once before any test changes PATH, so that each cleanup restores the same value.
 */
const path = process.env.PATH;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "ostrand-open-"));
});
afterEach(() => {
  process.env.PATH = path;
  rmSync(folder, { recursive: true, force: true });
});

/** A program that writes its arguments to a file and ends with the given code. */
function installOpener(exitCode = 0): () => string[] {
  const opener = join(folder, "xdg-open");
  // Writes one argument per line, so an address split in two would show as two entries. The file
  // exists only after the opener has run, which is why a function to read it is returned.
  writeFileSync(opener, `#!/bin/sh\nprintf '%s\\n' "$@" > "${folder}/given"\nexit ${exitCode}\n`);
  chmodSync(opener, 0o755);
  process.env.PATH = `${folder}:${path}`;
  return () => readFileSync(join(folder, "given"), "utf8").trim().split("\n");
}

test.runIf(process.platform === "linux")("an address goes out whole, as one argument", async () => {
  const given = installOpener();
  // A shell would cut this address at "&" and ";" and replace "$(id)". Equality also requires that
  // parsing it as a URL changes nothing.
  const address = `https://example.org/?a=1&b=2;touch%20${encodeURI(folder)}/ran$(id)`;
  await openAddress(address);
  expect(given()).toEqual([address]);
});

test.runIf(process.platform === "linux")("a failed opening is reported in a sentence", async () => {
  installOpener(3);
  await expect(openAddress("https://example.org/")).rejects.toThrow(
    "The system's browser could not be opened: No program on this system opens it.",
  );
  // The same exit code 3 comes back as a returned sentence here, whereas openAddress throws it.
  expect(await openPath(folder)).toBe("No program on this system opens it.");
  expect(await openPath(join(folder, "gone"))).toBe(`There is no ${join(folder, "gone")}.`);
  // The protocol is checked before any program is looked up, so the error differs from that of a
  // failed opener.
  await expect(openAddress(`file://${folder}`)).rejects.toThrow("Only web addresses");
});

test("each system gets its own opener", () => {
  expect(openCommand("/a b", "darwin")).toEqual({ program: "/usr/bin/open", arguments: ["/a b"] });
  const browser = "/Applications/Google Chrome.app/Contents/MacOS/Google Chrome";
  const application = "/Applications/Google Chrome.app";
  // Three steps up from the browser's program, past its own name, MacOS and Contents, lead to the
  // .app folder.
  expect(besideCommand("https://example.org/", browser).arguments).toEqual([
    "-n",
    "-a",
    application,
    "--args",
    "https://example.org/",
  ]);
  expect(openCommand("C:\\a b.txt", "win32")).toMatchObject({
    program: expect.stringMatching(/\\System32\\rundll32\.exe$/),
    arguments: ["url.dll,FileProtocolHandler", "C:\\a b.txt"],
  });
  // The quotes are part of the argument, because it is passed on verbatim, and keep the comma and
  // space within the path.
  expect(showCommand("C:\\a, b", "win32").arguments).toEqual(['/select,"C:\\a, b"']);
  // The comma has to become %2C, since a plain one would separate two items of the array.
  expect(showCommand("/a, b", "linux").arguments).toContain("array:string:file:///a%2C%20b");
});
