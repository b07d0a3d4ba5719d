import { realpath, stat } from "node:fs/promises";
import path from "node:path";
import { requireString } from "../../common/lib/signalText.js";
import type { SystemServices } from "../platform/desktop.js";
import { openRegularFile } from "../platform/regularFiles.js";

/**
 * References are written by agents, so files that run something when opened are never passed to the
 * system.
 */
const DANGEROUS_OPEN_EXTS = new Set(
  [
    // Programs, installers, control-panel items and applets
    ".exe .com .scr .pif .msi .msp .msc .cpl .gadget .app .appimage",
    // Shortcuts and launchers that run a target
    ".lnk .url .scf .appref-ms .application .job .desktop .inetloc .fileloc .terminal",
    // Scripts of shells and script hosts
    ".bat .cmd .sh .command .ps1 .psm1 .psd1",
    ".bash .zsh .ksh .csh .tcsh .fish .tool .run",
    ".vbs .vbe .vb .js .jse .wsf .wsh .wsc .ws .hta",
    // Interpreted programs, registry files, set-up information, compiled help
    ".py .pyw .jar .reg .inf .chm",
    // Shell documents that carry a command line
    ".settingcontent-ms .library-ms",
    // Office documents with macros
    ".docm .dotm .xlsm .xltm .xlam .pptm .potm .ppam .sldm",
  ].flatMap((group) => group.split(" ")),
);

/**
 * Opens a web address in the browser, and a document or folder with the system's program for it.
 */
export async function openReference(
  system: Pick<SystemServices, "openAddress" | "openPath">,
  reference: unknown,
): Promise<true> {
  const target = requireString(reference, "openReference: reference");
  if (/^https?:\/\//i.test(target)) {
    await system.openAddress(target);
    return true;
  }
  const file = path.resolve(target);
  const danger = await dangerOf(file);
  if (danger !== undefined) {
    throw new Error(
      `openReference: refusing to launch an executable/script (${danger}). Open it manually if you trust it.`,
    );
  }
  const failure = await system.openPath(file);
  if (failure) throw new Error(`openReference: ${failure}`);
  return true;
}

/**
 * The reason not to open a file, which is its extension or that of the file it links to. On some
 * drives, every file has the execute bit. So one with an extension must also begin like a program, as
 * `a.out` does.
 */
async function dangerOf(file: string): Promise<string | undefined> {
  const linked = await realpath(file).catch(() => file);
  const extension = [file, linked].map(extensionOf).find((found) => DANGEROUS_OPEN_EXTS.has(found));
  if (extension !== undefined) return extension;
  if (process.platform === "win32") return undefined;
  const status = await stat(file).catch(() => undefined);
  if (!status?.isFile() || (status.mode & 0o111) === 0) return undefined;
  const isNamed = [file, linked].every((each) => /\.[a-z]\w*$/i.test(path.parse(each).ext));
  return isNamed && !(await beginsLikeProgram(file)) ? undefined : "executable file";
}

/** `#!`, and the first bytes of programs for Linux, Windows and macOS. */
const PROGRAM_START = /^(?:2321|7f454c46|4d5a|cafebabe|c[ef]faedfe)/;

/** True also if nobody can tell. */
async function beginsLikeProgram(file: string): Promise<boolean> {
  const handle = await openRegularFile(file).catch(() => null);
  if (handle === null) return true;
  try {
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(4), 0, 4, 0);
    return PROGRAM_START.test(buffer.toString("hex", 0, bytesRead));
  } finally {
    await handle.close();
  }
}

/** Windows ignores dots and blanks at the end of a name when it chooses the program. */
function extensionOf(file: string): string {
  const name = path.basename(file).replace(/[. ]+$/, "");
  const dot = name.lastIndexOf(".");
  return dot === -1 ? "" : name.slice(dot).toLowerCase();
}
