import { readFileSync } from "node:fs";
import { release } from "node:os";

/** The version that the system's users know: on macOS the kernel has another. */
export function systemVersion(): string {
  if (process.platform !== "darwin") return release();
  try {
    const text = readFileSync("/System/Library/CoreServices/SystemVersion.plist", "utf8");
    return /<key>ProductVersion<\/key>\s*<string>([^<]+)</.exec(text)?.[1] ?? "";
  } catch {
    return "";
  }
}
