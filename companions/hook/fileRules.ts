import { existsSync } from "node:fs";
import { basename, dirname, join, resolve } from "node:path";
import { GUARD_SETTINGS_FILE } from "../../common/guard/guardRuleControls.js";
import { isEnvTemplate, isSecretFolder } from "../../common/lib/secretFileNames.js";
import { isPathInside, realPathOfExistingPart } from "../../main/platform/paths.js";
import {
  eventChainEraMarkerPath,
  eventChainHeadGuardPath,
  eventPathOf,
} from "../../main/record/headRecords.js";
import { type JudgedRuleId, ruleIf } from "./commandRules.js";
import { endsGuard } from "./endsGuard.js";
import type { FileUse } from "./fileUses.js";
import { isSecret } from "./secretFiles.js";
import { UNKNOWN } from "./shellScope.js";

/** The guard's rules for files, for both file tools and shell commands. */

interface Surroundings {
  board: string;
  home: string;
  /** The shell command that uses the file. */
  command?: string;
}

/** The ids of the rules that this use of a file matches. */
export function rulesTrippedByFile(use: FileUse, around: Surroundings): JudgedRuleId[] {
  const { how } = use;
  const place = placeOf(use);
  const holdsSecret = [use.path, place ?? ""].some(
    (path) => isSecret(path) || (use.isWhole && isSecretFolder(basename(path))),
  );
  if (how === "read") return ruleIf(holdsSecret, "secrets.read");
  const isDevice = DEVICE_PATH.test(use.path);
  return [
    ...ruleIf(holdsSecret && !isNewFromTemplate(use, place), "secrets.touch"),
    ...ruleIf(isDisk(use.path), "os.destructive"),
    ...(place ? rulesTrippedAt(place, how, around.board) : []),
    ...ruleIf(endsGuard({ ...use, how }, place, around), "guard.controls"),
    ...ruleIf(isDevice, "path.unresolvable"),
    ...ruleIf(
      isDevice && basename(use.path).toLowerCase() === GUARD_SETTINGS_FILE,
      "guard.controls",
    ),
    // If the path contains a variable, it isn't known to which board the record belongs.
    ...ruleIf(!place && !isDevice && RECORD_FOLDER.test(use.path), "record.rewrite"),
    ...ruleIf(!place && !isDevice && RECORD_SETTINGS.test(use.path), "guard.controls"),
  ];
}

/** As in `cp .env.example .env`, which writes over nothing and copies no password. */
function isNewFromTemplate({ from }: FileUse, place: string | undefined): boolean {
  return from !== undefined && isEnvTemplate(basename(from)) && !!place && !existsSync(place);
}

/** Whether the path is a disk or another storage device. */
function isDisk(path: string): boolean {
  return (
    /^\/dev\/(?:sd|hd|vd|xvd|nvme|mmcblk|disk|rdisk|dm-|mapper\/|loop|md)/.test(path) ||
    /^\\\\\.\\PhysicalDrive/i.test(path)
  );
}

const RECORD_FOLDER = /(?:^|[\\/])\.tavrin(?:[\\/]|$)/i;
const RECORD_SETTINGS = /(?:^|[\\/])\.tavrin[\\/]+guard\.json$/i;

function rulesTrippedAt(place: string, how: "write" | "remove", board: string): JudgedRuleId[] {
  const events = eventPathOf(board);
  const record = [
    dirname(events),
    eventChainHeadGuardPath(events),
    eventChainEraMarkerPath(events),
  ].map((file) => realPathOfExistingPart(file));
  const isRecord = record.some(
    (file) => isPathInside(place, file) || (how === "remove" && isPathInside(file, place)),
  );
  const settings = realPathOfExistingPart(join(dirname(events), GUARD_SETTINGS_FILE));
  return [
    ...ruleIf(isRecord, "record.rewrite"),
    // Some disks ignore letter case.
    ...ruleIf(place.toLowerCase() === settings.toLowerCase(), "guard.controls"),
  ];
}

/** These paths lead to a different file for every process. */
const DEVICE_PATH =
  /^(?:\/proc\/(?:self|thread-self|\d+)\/(?:cwd|root|fd)\/|\/dev\/fd\/\d|[\\/]{2}[.?][\\/])/i;

/** The real path, so that links can't be used to avoid a rule. Undefined when it isn't known. */
function placeOf({ path, folder }: FileUse): string | undefined {
  if (path.includes(UNKNOWN) || DEVICE_PATH.test(path)) return undefined;
  if (folder === undefined && !path.startsWith("/")) return undefined;
  return realPathOfExistingPart(resolve(folder ?? "/", path));
}
