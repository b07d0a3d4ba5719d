import { readFileSync } from "node:fs";
import { release } from "node:os";

/** The version of the operating system. On macOS that isn't the kernel's version. */
export function systemVersion(): string {
  if (process.platform !== "darwin") return release();
  try {
    const text = readFileSync("/System/Library/CoreServices/SystemVersion.plist", "utf8");
    return /<key>ProductVersion<\/key>\s*<string>([^<]+)</.exec(text)?.[1] ?? "";
  } catch {
    return "";
  }
}
