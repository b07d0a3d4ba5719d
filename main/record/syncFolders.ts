import { isPathInside, pathSyntaxOf } from "../platform/paths.js";
import type { SyncRootMatch } from "./errors.js";

type Provider = SyncRootMatch["provider"];
type FoundRoot = Pick<SyncRootMatch, "provider" | "rootPath">;

/**
 * Environment variables in which sync clients name their folders, in the order in which they are
 * checked.
 */
export const SYNC_ROOT_VARIABLES: readonly { provider: Provider; variables: readonly string[] }[] =
  [
    { provider: "OneDrive", variables: ["ONEDRIVE", "ONEDRIVECONSUMER", "ONEDRIVECOMMERCIAL"] },
    { provider: "Dropbox", variables: ["DROPBOX", "DROPBOX_HOME", "DROPBOX_PATH"] },
    {
      provider: "Google Drive",
      variables: ["GOOGLEDRIVE", "GOOGLE_DRIVE", "GOOGLE_DRIVE_HOME", "GDRIVE_ROOT"],
    },
    { provider: "iCloud Drive", variables: ["ICLOUDDRIVE", "ICLOUD_DRIVE"] },
    { provider: "Box", variables: ["BOX_HOME", "BOX_PATH", "BOX_DRIVE_ROOT"] },
  ];

/**
 * Patterns for whole folder names. Work accounts add their organisation after a dash and teams add
 * theirs in parentheses, while "OneDriveBackup" is an ordinary name.
 */
const FOLDER_NAMES: readonly { provider: Provider; name: RegExp }[] = [
  { provider: "OneDrive", name: /^OneDrive(\s*[-–—]\s*.+)?$/is },
  { provider: "Dropbox", name: /^Dropbox(\s*\([^)]+\)|\s*[-–—]\s*.+)?$/is },
  { provider: "Google Drive", name: /^(Google Drive|GoogleDrive(FS)?([- ].+)?)$/is },
  { provider: "iCloud Drive", name: /^(iCloudDrive|iCloud Drive|com~apple~CloudDocs)$/i },
];

/** The topmost folder in the path that has the name of a sync client's folder. */
export function namedSyncRoot(target: string, platform: NodeJS.Platform): FoundRoot | undefined {
  const syntax = pathSyntaxOf(platform);
  const { root } = syntax.parse(target);
  const names = partsOf(target.slice(root.length), platform);
  for (const [index, name] of names.entries()) {
    const provider =
      FOLDER_NAMES.find((rule) => rule.name.test(name))?.provider ??
      // The top folders on Google's drive letter. Elsewhere these are ordinary names.
      (platform === "win32" && index === 0 && /^(My Drive|Shared drives)$/i.test(name)
        ? "Google Drive"
        : undefined);
    if (provider) return { provider, rootPath: syntax.join(root, ...names.slice(0, index + 1)) };
  }
  return undefined;
}

/** The folders on the way from the home folder to Box. */
const BOX_BELOW_HOME: { [platform in NodeJS.Platform]?: readonly RegExp[] } = {
  win32: [/^Box$/i],
  darwin: [/^Library$/i, /^CloudStorage$/i, /^Box(-.+)?$/is],
};

/**
 * A project may well be called Box, so the name counts only at the place where the client creates
 * its folder.
 */
export function homeAnchoredBoxRoot(
  target: string,
  home: string | undefined,
  platform: NodeJS.Platform,
): FoundRoot | undefined {
  const anchor = BOX_BELOW_HOME[platform];
  if (!anchor || home === undefined || !isPathInside(target, home, { platform })) return undefined;
  const syntax = pathSyntaxOf(platform);
  const names = partsOf(syntax.relative(home, target), platform).slice(0, anchor.length);
  const matches = anchor.every((rule, index) => rule.test(names[index] ?? ""));
  return matches ? { provider: "Box", rootPath: syntax.join(home, ...names) } : undefined;
}

function partsOf(relative: string, platform: NodeJS.Platform): string[] {
  return relative.split(pathSyntaxOf(platform).sep).filter(Boolean);
}
