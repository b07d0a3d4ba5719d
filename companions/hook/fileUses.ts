import { readdirSync } from "node:fs";
import { basename, dirname, join, resolve } from "node:path";
import { literally } from "../../common/lib/literally.js";
import { isSecret } from "./secretFiles.js";
import { type Call, INTERPRETERS, printedBy } from "./shellCalls.js";
import { UNKNOWN } from "./shellScope.js";

/** What commands and tools do with files. */

export interface FileUse {
  path: string;
  /** Undefined when it isn't known to which folder a relative path refers. */
  folder: string | undefined;
  /** `remove` includes everything in a folder. */
  how: "read" | "write" | "remove";
  /** If it is a folder, everything in it is used too. */
  isWhole?: boolean;
  /** It is only copied or staged, which counts as touching a secret but changes nothing. */
  isKept?: boolean;
  /** The file of which it becomes a copy. */
  from?: string;
  /** The new text of a file that has this one. Undefined when it isn't known. */
  becomes?(present: string): string | undefined;
}

/** Claude Code's own search, which prints lines of files. */
export interface FileSearch {
  /** A file, or the folder in which the files lie. */
  searched: string;
  /** Patterns for the files, separated by blanks or commas. */
  glob: string;
  folder: string | undefined;
}

const READERS = programs(
  "cat tac nl head tail less more bat batcat cut sort uniq strings xxd od hexdump base64 base32 diff cmp paste get-content rev fold fmt pr column expand split iconv tar zip 7z gzip bzip2 xz zstd",
);
const WRITERS = programs("ln shred set-content add-content out-file clear-content new-item");
/** They change a file, but not its text. */
const KEEPERS = programs("touch chmod chown chgrp");
const COPIERS = programs("cp install scp rsync copy-item");
/** Without a program, as in `> file`, nothing is printed either. */
const SILENT = programs("redirect : true");
const REMOVERS = programs("rm rmdir unlink remove-item rimraf");
const MOVERS = programs("mv move-item");

function programs(names: string): ReadonlySet<string> {
  return new Set(names.split(" "));
}

/** A search program takes a pattern or script before its files. */
interface Searcher {
  /** Short options that take the next word as their value. */
  valued: string;
  /** Those of them that contain the pattern, so that all other words are files. */
  telling: string;
}

const GREP: Searcher = { valued: "ABCmefdD", telling: "ef" };
const AWK: Searcher = { valued: "Fvf", telling: "f" };
const SEARCHERS: ReadonlyMap<string, Searcher> = new Map([
  ["grep", GREP],
  ["egrep", GREP],
  ["fgrep", GREP],
  ["rg", { valued: "ABCmefgtTjMErd", telling: "ef" }],
  ["ag", { valued: "ABCmGW", telling: "" }],
  ["sed", { valued: "ef", telling: "ef" }],
  ["awk", AWK],
  ["gawk", AWK],
  ["jq", { valued: "fL", telling: "f" }],
  ["yq", { valued: "", telling: "" }],
  ["select-string", { valued: "", telling: "" }],
]);

/**
 * How many words after a long option are its value. Only options whose value could be mistaken for
 * a file are listed.
 */
const LONG_VALUES: ReadonlyMap<string, number> = new Map([
  ..."exclude exclude-dir exclude-from include glob iglob type type-not regexp file expression from-file max-count max-depth context after-context before-context"
    .split(" ")
    .map((name) => [`--${name}`, 1] as const),
  ["--arg", 2],
  ["--argjson", 2],
]);

function operandsOf(args: readonly string[], valued = ""): string[] {
  const operands: string[] = [];
  for (let at = 0; at < args.length; at++) {
    const arg = args[at] ?? "";
    if (arg === "--") return [...operands, ...args.slice(at + 1)];
    if (!arg.startsWith("-")) operands.push(arg);
    else if (/^-[A-Za-z]+$/.test(arg) && valued.includes(arg.at(-1) ?? "-")) at++;
    else at += LONG_VALUES.get(arg) ?? 0;
  }
  return operands;
}

function searchedFiles({ name, args }: Call, { valued, telling }: Searcher): string[] {
  const operands = operandsOf(args, valued);
  if (name === "yq" && /^(?:e|ea|eval|eval-all)$/.test(operands[0] ?? "")) operands.shift();
  const isTold = args.some(
    (arg) =>
      /^--(?:regexp|file|expression|from-file)(?:=|$)/.test(arg) ||
      (telling !== "" && new RegExp(`^-[A-Za-z]*[${telling}]`).test(arg)),
  );
  return isTold ? operands : operands.slice(1);
}

type Use = (how: FileUse["how"], paths: readonly string[], more?: Partial<FileUse>) => FileUse[];

export function filesUsedBy(call: Call): FileUse[] {
  const { name, folder, reads, writes } = call;
  const use: Use = (how, paths, more) =>
    paths.flatMap(namedByBraces).flatMap((path) => withMatches({ path, folder, how, ...more }));
  return [
    ...use("read", reads),
    ...use("write", writes, { becomes: () => (SILENT.has(name) ? "" : printedBy(call)) }),
    ...filesNamedBy(call, use),
  ];
}

function filesNamedBy(call: Call, use: Use): FileUse[] {
  const { name, args } = call;
  // With the key of `scp -i` nothing is copied, as with that of `ssh`.
  const operands = operandsOf(args, name === "scp" ? "cDFiJloPSX" : "");
  const searcher = SEARCHERS.get(name);
  if (searcher) {
    const isChanged = name === "sed" && args.some((arg) => /^(?:-[A-Za-z]*i|--in-place)/.test(arg));
    const files = searchedFiles(call, searcher);
    return isChanged ? use("write", files) : use("read", files, { isWhole: true });
  }
  if (READERS.has(name)) {
    const leftOut = name === "zip" ? args.indexOf("-x") : -1;
    const read = leftOut === -1 ? operands : operandsOf(args.slice(0, leftOut));
    return use("read", read, { isWhole: true });
  }
  if (name === "dd") {
    const named = (key: string) =>
      args.flatMap((arg) => (arg.startsWith(key) ? arg.slice(key.length) : []));
    return [...use("read", named("if=")), ...use("write", named("of="))];
  }
  if (name === "git show" || name === "git cat-file") {
    // A file in a commit, as in `HEAD:.env`.
    const shown = operands.flatMap((operand) => /^[^:]*:(.+)$/s.exec(operand)?.[1] ?? []);
    return use("read", shown);
  }
  if (name === "curl" || name === "wget")
    return [...use("read", sentFiles(call)), ...use("write", savedFiles(call))];
  if (name === "openssl" && /^(?:base64|enc)$/.test(args[0] ?? ""))
    return use("read", valuesOf(args, /^-in$/));
  if (INTERPRETERS.has(name)) {
    // Scripts aren't analysed, but one that names the guard's settings probably changes them.
    const text = [...args, call.input ?? ""].join("\n");
    const named = SETTINGS_IN_SCRIPTS.filter(([pattern]) => pattern.test(text));
    const files = named.map(([, file]) => `${UNKNOWN}/${file}`);
    return use("write", files);
  }
  if (name === "truncate") return use("write", operands, { becomes: () => "" });
  if (name === "tee") return use("write", operands, { becomes: () => call.input });
  if (KEEPERS.has(name)) return use("write", operands, { becomes: (text) => text });
  if (name === "git add") return use("write", operands, { isKept: true });
  if (WRITERS.has(name)) return use("write", operands);
  if (REMOVERS.has(name)) return use("remove", operands);
  if (COPIERS.has(name) || MOVERS.has(name)) {
    const sources = operands.slice(0, -1);
    const from = sources.length === 1 ? sources[0] : undefined;
    const isKept = COPIERS.has(name);
    return [
      ...use(isKept ? "write" : "remove", sources, { isKept, isWhole: true }),
      ...use("write", operands.slice(-1), { from }),
    ];
  }
  return [];
}

const SETTINGS_IN_SCRIPTS = [
  [/\.tavrin\W+guard\.json/i, ".tavrin/guard.json"],
  // Claude Code's settings are also read for many other reasons.
  [
    /^(?=.*\.claude\W+settings\b).*(?:write|dump|put_contents|unlink|remove|rename|replace|move)/is,
    ".claude/settings.json",
  ],
] as const;

/** The files that a search names. Like `grep -r`, it may read a whole folder without being asked. */
export function filesSearched({ searched, glob, folder }: FileSearch): FileUse[] {
  const patterns = namedByBraces(glob)
    .flatMap((names) => names.split(/[\s,]/))
    .filter((pattern) => pattern !== "" && !pattern.startsWith("!"))
    // A pattern also applies to the folders below, which aren't read for it.
    .map((pattern) => join(searched, pattern.replace(/^\*\*\//, "")));
  return [searched, ...patterns].flatMap((path) =>
    withMatches({ path, folder, how: "read", isWhole: patterns.length === 0 }),
  );
}

function sentFiles({ name, args }: Call): string[] {
  const option = name === "curl" ? /^(?:-T|--upload-file)(?:=|$)/ : /^--(?:post|body)-file(?:=|$)/;
  const inForm = /^(?:-[A-Za-z]|--[\w-]+=)?(?:[\w.-]+=?)?[@<]([^;]+)|^file:\/\/(.+)/s;
  return [
    ...valuesOf(args, option),
    ...args.flatMap((arg) => {
      const [, sent, read] = inForm.exec(arg) ?? [];
      return sent ?? read ?? [];
    }),
  ];
}

function savedFiles({ name, args }: Call): string[] {
  const option =
    name === "curl"
      ? /^(?:-[A-Za-z]*o|--output)(?:=|$)/
      : /^(?:-[A-Za-z]*O|--output-document)(?:=|$)/;
  return valuesOf(args, option);
}

/** The values of an option, after `=` or as the next word. */
function valuesOf(args: readonly string[], option: RegExp): string[] {
  return args.flatMap((arg, at) => {
    const [found] = option.exec(arg) ?? [];
    if (found === undefined) return [];
    return found.endsWith("=") ? arg.slice(found.length) : (args[at + 1] ?? []);
  });
}

const MAX_NAMED = 200;

/** `.env{,.old}` names two files. */
function namedByBraces(path: string): string[] {
  for (let names = [path]; ; ) {
    const more = names.flatMap((name) => {
      const [, before = "", list, after = ""] =
        /^([^{]*)\{([^{}]*,[^{}]*)\}(.*)$/s.exec(name) ?? [];
      return list === undefined ? [name] : list.split(",").map((part) => before + part + after);
    });
    if (more.length === names.length || more.length > MAX_NAMED) return names;
    names = more;
  }
}

/** A pattern such as `.env*` also uses every protected file that it currently matches. */
function withMatches(use: FileUse): FileUse[] {
  const { path, folder } = use;
  const pattern = basename(path);
  if (!/[*?[]/.test(pattern) || path.includes(UNKNOWN) || folder === undefined) return [use];
  const around = dirname(path);
  const matches = namesIn(resolve(folder, around)).filter(
    (name) => (name === ".tavrin" || isSecret(join(around, name))) && matchesPattern(name, pattern),
  );
  return [use, ...matches.map((name) => ({ ...use, path: join(around, name) }))];
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

function matchesPattern(name: string, pattern: string): boolean {
  if (name.startsWith(".") && !pattern.startsWith(".")) return false;
  const source = pattern.replace(/\[[^\]]+\]|[\s\S]/g, (part) => {
    if (part === "*") return ".*";
    return part === "?" || part.length > 1 ? "." : literally(part);
  });
  return new RegExp(`^${source}$`, "s").test(name);
}
