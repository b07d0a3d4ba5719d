/** The operating system by its major version only: usage figures need no more. */
export function osMajorToken(platform: NodeJS.Platform, systemVersion: string | undefined): string {
  const [major, , build] = (systemVersion ?? "")
    .trim()
    .split(".")
    .map((part) => Number.parseInt(part, 10));
  if (platform === "linux") return "linux";
  if (major === undefined || Number.isNaN(major)) return "unknown";
  if (platform === "darwin") return `macos_${major}`;
  if (platform !== "win32") return "unknown";
  // Windows 11 still calls itself 10; only the build number tells them apart.
  if (major === 10) return (build ?? 0) >= 22000 ? "windows_11" : "windows_10";
  return `windows_${major}`;
}
