import { basename, dirname, join, resolve } from "node:path";
import { GUARD_SETTINGS_FILE } from "../../common/guard/guardRuleControls.js";
import { isPathInside, realPathOfExistingPart } from "../../main/platform/paths.js";
import {
  eventChainEraMarkerPath,
  eventChainHeadGuardPath,
  eventPathOf,
} from "../../main/record/headRecords.js";
import { isSecretFile } from "../../main/repository/firstCommitRules.js";
import { type Call, INTERPRETERS } from "./shellCalls.js";
import { UNKNOWN } from "./shellText.js";

/** The guard's rules about files, whether a file tool or a shell command works on them. */

export interface FileUse {
  path: string;
  /** Undefined: nobody can tell from where a relative path counts. */
  folder: string | undefined;
  /** `remove` takes everything in a folder along. */
  how: "read" | "write" | "remove";
}

/** The ids of the rules that this use of a file trips. */
export function rulesTrippedByFile(use: FileUse, board: string): string[] {
  const place = placeOf(use);
  const isSecret = isSecretFile(use.path) || (place !== undefined && isSecretFile(place));
  if (use.how === "read") return isSecret ? ["secrets.read"] : [];
  const isDevice = DEVICE_PATH.test(use.path);
  return [
    ...(isSecret ? ["secrets.touch"] : []),
    ...(place ? rulesTrippedAt(place, use.how, board) : []),
    ...(isDevice ? ["path.unresolvable"] : []),
    ...(isDevice && basename(use.path).toLowerCase() === GUARD_SETTINGS_FILE
      ? ["guard.controls"]
      : []),
    // A variable in its path hides which board's record it is.
    ...(!place && !isDevice && RECORD_FOLDER.test(use.path) ? ["record.rewrite"] : []),
    ...(!place && !isDevice && RECORD_SETTINGS.test(use.path) ? ["guard.controls"] : []),
  ];
}

const RECORD_FOLDER = /(?:^|[\\/])\.tavrin(?:[\\/]|$)/i;
const RECORD_SETTINGS = /(?:^|[\\/])\.tavrin[\\/]+guard\.json$/i;

function rulesTrippedAt(place: string, how: "write" | "remove", board: string): string[] {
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
    ...(isRecord ? ["record.rewrite"] : []),
    // Not every disk tells letter case apart.
    ...(place.toLowerCase() === settings.toLowerCase() ? ["guard.controls"] : []),
  ];
}

/** These lead to another file for each program that opens them. */
const DEVICE_PATH =
  /^(?:\/proc\/(?:self|thread-self|\d+)\/(?:cwd|root|fd)\/|\/dev\/fd\/\d|[\\/]{2}[.?][\\/])/i;

/** Where the file really lies, so that no link leads around a rule; undefined when unknown. */
function placeOf({ path, folder }: FileUse): string | undefined {
  if (path.includes(UNKNOWN) || DEVICE_PATH.test(path)) return undefined;
  if (folder === undefined && !path.startsWith("/")) return undefined;
  return realPathOfExistingPart(resolve(folder ?? "/", path));
}

// What shell commands do with files

const READERS = programs(
  "cat tac nl head tail less more bat cut sort uniq strings xxd od hexdump base64 base32 diff cmp paste get-content",
);
/** Their first operand is what they look for. */
const SEARCHERS = programs("grep egrep fgrep rg ag sed awk gawk jq yq select-string");
const WRITERS = programs(
  "cp ln touch truncate chmod chown chgrp tee install shred dd scp rsync set-content add-content out-file clear-content new-item copy-item",
);
const REMOVERS = programs("rm rmdir unlink remove-item rimraf");
const MOVERS = programs("mv move-item");

function programs(names: string): ReadonlySet<string> {
  return new Set(names.split(" "));
}

export function filesUsedBy(call: Call): FileUse[] {
  const { name, args, folder, input = "" } = call;
  const use = (how: FileUse["how"], paths: readonly string[]): FileUse[] =>
    paths.map((path) => ({ path, folder, how }));
  const operands = args.filter((arg) => !arg.startsWith("-")).map((arg) => arg.replace(/^of=/, ""));
  const redirected = [...use("read", call.reads), ...use("write", call.writes)];

  if (name === "sed" && args.some((arg) => /^(?:-[A-Za-z]*i|--in-place)/.test(arg))) {
    return [...redirected, ...use("write", operands)];
  }
  if (READERS.has(name)) return [...redirected, ...use("read", operands)];
  if (SEARCHERS.has(name)) {
    const hasOwnPattern = args.some((arg) => /^-[A-Za-z]*[ef]$/.test(arg));
    return [...redirected, ...use("read", hasOwnPattern ? operands : operands.slice(1))];
  }
  if (name === "curl") {
    const sent = args.flatMap((arg) => /^(?:[\w-]+=)?@(.+)$/.exec(arg)?.[1] ?? []);
    return [...redirected, ...use("read", sent)];
  }
  if (INTERPRETERS.has(name)) {
    // Scripts aren't read, but one that names the guard's settings is hardly about anything else.
    const named = [...args, input].flatMap((text) => /\.tavrin\W+guard\.json/i.exec(text) ?? []);
    return [
      ...redirected,
      ...use(
        "write",
        named.slice(0, 1).map(() => `${UNKNOWN}/.tavrin/guard.json`),
      ),
    ];
  }
  if (WRITERS.has(name) || name === "git add") return [...redirected, ...use("write", operands)];
  if (REMOVERS.has(name)) return [...redirected, ...use("remove", operands)];
  if (MOVERS.has(name)) {
    const sources = use("remove", operands.slice(0, -1));
    return [...redirected, ...sources, ...use("write", operands.slice(-1))];
  }
  return redirected;
}
