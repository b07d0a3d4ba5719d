import { realpath, stat } from "node:fs/promises";
import path from "node:path";
import { requireString } from "../../common/lib/signalText.js";
import type { SystemServices } from "../platform/desktop.js";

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
  platform: NodeJS.Platform = process.platform,
): Promise<true> {
  const target = requireString(reference, "openReference: reference");
  if (/^https?:\/\//i.test(target)) {
    await system.openAddress(target);
    return true;
  }
  const file = path.resolve(target);
  const danger = await dangerOf(file, platform);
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
 * The reason not to open a file, which is its extension or that of the file it links to. The execute
 * bit counts only where no extension chooses the program: on some drives, every file has it.
 */
async function dangerOf(file: string, platform: NodeJS.Platform): Promise<string | undefined> {
  const linked = await realpath(file).catch(() => file);
  const extension = [file, linked].map(extensionOf).find((found) => DANGEROUS_OPEN_EXTS.has(found));
  if (extension !== undefined) return extension;
  const isNamed = [file, linked].every((each) => /\.[a-z]\w*$/i.test(path.parse(each).ext));
  if (platform === "win32" || isNamed) return undefined;
  const status = await stat(file).catch(() => undefined);
  return status?.isFile() && (status.mode & 0o111) !== 0 ? "executable file" : undefined;
}

/** Windows ignores dots and blanks at the end of a name when it chooses the program. */
function extensionOf(file: string): string {
  const name = path.basename(file).replace(/[. ]+$/, "");
  const dot = name.lastIndexOf(".");
  return dot === -1 ? "" : name.slice(dot).toLowerCase();
}
