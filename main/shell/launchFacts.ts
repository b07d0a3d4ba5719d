/** The operating system with its major version only, which is enough for usage statistics. */
export function osMajorToken(platform: NodeJS.Platform, systemVersion: string | undefined): string {
  const [major, , build] = (systemVersion ?? "")
    .trim()
    .split(".")
    .map((part) => Number.parseInt(part, 10));
  if (platform === "linux") return "linux";
  if (major === undefined || Number.isNaN(major)) return "unknown";
  if (platform === "darwin") return `macos_${major}`;
  if (platform !== "win32") return "unknown";
  // Windows 11 also reports version 10, and only its build number is higher.
  if (major === 10) return (build ?? 0) >= 22000 ? "windows_11" : "windows_10";
  return `windows_${major}`;
}
