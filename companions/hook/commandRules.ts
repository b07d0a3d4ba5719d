import { existsSync } from "node:fs";
import { join, resolve } from "node:path";
import type { GuardRuleId } from "../../common/guard/guardRuleControls.js";
import { addTo } from "../../common/lib/groups.js";
import { isPathInside, realPathOfExistingPart } from "../../main/platform/paths.js";
import { readRegularTextSync } from "../../main/platform/regularFiles.js";
import { workTreeAround } from "../../main/repository/git/folders.js";
import { type Call, foldersOfFind } from "./shellCalls.js";
import { type ShellPlace, UNKNOWN } from "./shellScope.js";

/** The rules that this program judges. Those for governed editors apply elsewhere. */
export type JudgedRuleId = Exclude<GuardRuleId, `acp.${string}`>;

/** The rule in a list, or an empty one if it doesn't apply. */
export function ruleIf(applies: boolean, rule: JudgedRuleId): JudgedRuleId[] {
  return applies ? [rule] : [];
}

/**
 * The guard's rules for commands. Each names the programs that it applies to, and when it matches.
 */
interface CommandRule {
  id: JudgedRuleId;
  programs: readonly string[];
  trips?(call: Call, place: ShellPlace): boolean;
}

/** What the tools of web frameworks call it. */
const EMPTIES_DATABASE = new RegExp(
  `(?:^|[ /])(?:${[
    "migrate[ :](?:reset|fresh)",
    "prisma db push (?:.* )?--force-reset",
    "supabase (?:-\\S+ )*db reset",
    "db:(?:drop|purge|reset|wipe|migrate:reset)(?::\\w+)?",
    "schema:drop",
    "ecto\\.(?:drop|reset)",
    "reset_db",
    "(?:manage\\.py|django-admin) (?:-\\S+ )*flush",
  ].join("|")})(?: |$)`,
);

const RULES: readonly CommandRule[] = [
  { id: "git.reset_hard", programs: ["git reset"], trips: (call) => has(call, "--hard") },
  { id: "git.discard_worktree", programs: ["git checkout"], trips: checksOutFiles },
  {
    id: "git.discard_worktree",
    programs: ["git restore"],
    trips: (call) => !has(call, "--staged", "S") || has(call, "--worktree", "W"),
  },
  {
    id: "git.discard_worktree",
    programs: ["git switch"],
    trips: (call) => has(call, "--force", "f") || has(call, "--discard-changes"),
  },
  {
    id: "git.clean",
    programs: ["git clean"],
    trips: (call) => has(call, "--force", "f") && !has(call, "--dry-run", "n"),
  },
  {
    id: "git.push_force",
    programs: ["git push"],
    trips: (call) =>
      !isDryRun(call) &&
      (has(call, "--force", "f") ||
        ["--force-with-lease", "--mirror"].some((option) => has(call, option)) ||
        call.args.some((arg) => arg.startsWith("+"))),
  },
  {
    id: "git.push_main",
    programs: ["git push"],
    trips: (call) => !isDryRun(call) && pushesMain(call),
  },
  {
    id: "git.branch_delete",
    programs: ["git branch"],
    trips: (call) => has(call, "D") || (has(call, "--delete", "d") && has(call, "--force", "f")),
  },
  {
    id: "git.branch_delete",
    programs: ["git push"],
    trips: (call) => !isDryRun(call) && deletesOnServer(call),
  },
  { id: "git.stash_drop", programs: ["git stash"], trips: firstIs("drop", "clear") },
  {
    id: "git.history_rewrite",
    programs: ["git filter-branch", "git filter-repo", "git-filter-repo"],
  },
  { id: "git.history_rewrite", programs: ["git reflog"], trips: firstIs("expire", "delete") },
  {
    id: "git.history_rewrite",
    programs: ["git gc"],
    trips: ({ args }) => /--prune(?:=| )(?:now|all)/.test(args.join(" ")),
  },
  { id: "git.history_rewrite", programs: ["git update-ref"], trips: (call) => has(call, "d") },
  {
    id: "git.worktree_force_remove",
    programs: ["git worktree"],
    trips: (call) => call.args[0] === "remove" && has(call, "--force", "f"),
  },
  {
    id: "fs.recursive_delete",
    programs: ["rm", "remove-item", "rmdir", "rimraf", "find"],
    trips: (call) => deletedFolders(call) !== undefined,
  },
  {
    id: "fs.recursive_delete_root",
    programs: ["rm", "remove-item", "rmdir", "rimraf", "find"],
    trips: (call, place) =>
      deletedFolders(call)?.some((folder) => holdsEverything(folder, call, place)) ?? false,
  },
  {
    id: "db.destructive",
    programs: [
      "psql",
      "mysql",
      "mariadb",
      "sqlite3",
      "duckdb",
      "sqlcmd",
      "mongosh",
      "mongo",
      "clickhouse-client",
    ],
    trips: ({ args, input = "" }) =>
      /\b(?:drop\s+(?:database|table|schema|view|index|column|collection)|truncate\s+\w|dropDatabase\s*\()/i.test(
        [...args, input].join(" "),
      ),
  },
  {
    id: "db.destructive",
    programs: ["redis-cli", "valkey-cli"],
    trips: ({ args, input = "" }) => /\bflush(?:all|db)\b/i.test([...args, input].join(" ")),
  },
  { id: "db.destructive", programs: ["dropdb"] },
  {
    id: "db.destructive",
    programs: [
      ...[
        "prisma",
        "npx",
        "pnpm",
        "yarn",
        "npm",
        "bunx",
        "bun",
        "sequelize",
        "typeorm",
        "supabase",
      ],
      ...["bundle", "rails", "rake", "php", "artisan", "mix"],
      ...["python", "python3", "manage.py", "django-admin"],
    ],
    trips: ({ name, args }) => EMPTIES_DATABASE.test([name, ...args].join(" ")),
  },
  {
    id: "os.destructive",
    programs: ["mkfs", "mke2fs", "diskpart", "format-volume", "clear-disk", "wipefs"],
  },
  {
    id: "os.destructive",
    programs: ["format"],
    trips: ({ args }) => args.some((arg) => /^[a-z]:$/i.test(arg)),
  },
  { id: "os.power", programs: ["shutdown"], trips: (call) => !has(call, "c") },
  { id: "os.power", programs: ["reboot", "halt", "poweroff", "stop-computer", "restart-computer"] },
  {
    id: "os.power",
    programs: ["systemctl"],
    trips: ({ args }) => args.some((arg) => /^(?:reboot|poweroff|halt|kexec)$/.test(arg)),
  },
  { id: "os.power", programs: ["init", "telinit"], trips: firstIs("0", "6") },
];

const RULES_BY_PROGRAM = new Map<string, CommandRule[]>();
for (const rule of RULES) {
  for (const name of rule.programs) addTo(RULES_BY_PROGRAM, name, rule);
}

/** The ids of the rules that a call matches. */
export function rulesTrippedBy(call: Call, place: ShellPlace): JudgedRuleId[] {
  if (call.name === "") return ["exec.opaque"];
  return (RULES_BY_PROGRAM.get(call.name) ?? [])
    .filter(({ trips = () => true }) => trips(call, place))
    .map(({ id }) => id);
}

// Reading arguments

/** Whether an option is given. Long options may be abbreviated, and short ones combined. */
function has({ args }: Call, ...options: string[]): boolean {
  const end = args.indexOf("--");
  const given = end === -1 ? args : args.slice(0, end);
  return options.some((option) =>
    option.startsWith("--")
      ? given
          .map((arg) => arg.split("=", 1)[0] ?? "")
          .some((arg) => arg === option || (arg.length > 4 && option.startsWith(arg)))
      : given.some((arg) => /^-[A-Za-z]+$/.test(arg) && arg.includes(option)),
  );
}

function firstIs(...words: string[]): (call: Call) => boolean {
  return ({ args }) => words.includes(args[0] ?? "");
}

function operands(args: readonly string[]): string[] {
  const end = args.indexOf("--");
  if (end === -1) return args.filter((arg) => !arg.startsWith("-"));
  return [...operands(args.slice(0, end)), ...args.slice(end + 1)];
}

// Git

/** The name may be a branch or a file. Git treats it as a file only if there is no such branch. */
function checksOutFiles(call: Call): boolean {
  if (has(call, "--force", "f")) return true;
  if (["b", "B", "t"].some((option) => has(call, option)) || has(call, "--orphan")) return false;
  if (call.args.includes("--")) return call.args.at(-1) !== "--";
  const names = operands(call.args);
  const isFile = (name: string) =>
    // Names of branches can't contain these characters.
    /^\.{1,2}(?:\/|$)|[:*?[]/.test(name) ||
    (/[./]/.test(name) && call.folder !== undefined && existsSync(resolve(call.folder, name)));
  return names.length > 1 || names.some(isFile);
}

/** Whether a push only shows what it would do. If it is told both, the last word counts. */
function isDryRun({ args }: Call): boolean {
  const last = args.findLast(
    (arg, at) =>
      /^(?:--dry-run|--no-dry.*|-[A-Za-np-z]*n[A-Za-z]*)$/.test(arg) &&
      // The value of another option.
      !/^(?:-[A-Za-z]*o|--push-option|--repo|--exec|--receive-pack)$/.test(args[at - 1] ?? ""),
  );
  return last !== undefined && !last.startsWith("--no-");
}

function deletesOnServer(call: Call): boolean {
  const isTag = (ref: string) => ref.startsWith("refs/tags/");
  const [, ...refs] = operands(call.args);
  if (has(call, "--delete", "d")) return refs.length === 0 || !refs.every(isTag);
  return call.args.some((arg) => /^:./.test(arg) && !isTag(arg.slice(1)));
}

const MAIN = /^(?:refs\/heads\/)?(?:main|master)$/;

function pushesMain(call: Call): boolean {
  if (["--all", "--branches", "--mirror"].some((option) => has(call, option))) return true;
  const [, ...refs] = operands(call.args);
  if (refs.length === 0 && has(call, "--tags")) return false;
  const current = () => (call.folder ? currentBranch(call.folder) : "");
  const targets = refs.length === 0 ? [current()] : refs.map((ref) => ref.split(":").at(-1) ?? "");
  return targets
    .map((target) => target.replace(/^\+/, ""))
    .some((target) => MAIN.test(target === "HEAD" || target === "@" ? current() : target));
}

/** Empty when there is none. The file is read directly, because running git would take too long. */
function currentBranch(folder: string): string {
  try {
    const top = workTreeAround(folder);
    if (top === null) return "";
    const entry = join(top, ".git");
    const linked = existsSync(join(entry, "HEAD"))
      ? entry
      : resolve(
          top,
          readRegularTextSync(entry)
            .replace(/^gitdir: /, "")
            .trim(),
        );
    return readRegularTextSync(join(linked, "HEAD"))
      .replace(/^ref: /, "")
      .trim();
  } catch {
    return "";
  }
}

// Folders

/**
 * The folders that a command deletes with everything in them. Undefined when it deletes no folders.
 */
function deletedFolders(call: Call): string[] | undefined {
  const { name, args } = call;
  if (name === "find") {
    const removes = args.some(
      (arg, at) =>
        arg === "-delete" || (arg === "rm" && /^-exec(?:dir)?$/.test(args[at - 1] ?? "")),
    );
    if (!removes) return undefined;
    return args.some((arg) => PICKS.test(arg)) ? [] : foldersOfFind(args);
  }
  const isWhole =
    name === "rimraf" ||
    (name === "rm" && (has(call, "--recursive", "r") || has(call, "R"))) ||
    args.some((arg) => /^-r(?:ec\w*)?$|^\/s$/i.test(arg));
  return isWhole ? operands(args).filter((arg) => !/^\/[sqf]$/i.test(arg)) : undefined;
}

/**
 * Options with which `find` selects only some files. `-type f` isn't one, because it still deletes
 * everything of value.
 */
const PICKS =
  /^-(?:i?(?:name|path|wholename|regex|lname)|newer\w*|[acm](?:newer|min|time)|size|empty|user|group|perm|links|inum|samefile|maxdepth|prune)$/;

/**
 * Whether the path is a root folder or drive, the home folder, the agent's current folder, or a
 * folder above these.
 */
function holdsEverything(written: string, { folder }: Call, place: ShellPlace): boolean {
  if (/^[a-z]:[\\/]*\*?$/i.test(written)) return true;
  // `folder/*` deletes everything in the folder, so it counts like the folder itself.
  const target = written.replace(/(^|[\\/])(?:\*|\.\*|\.\[!\.\]\*|\{,\.\}\*)$/, "$1") || ".";
  if (target.includes(UNKNOWN)) return false;
  if (folder === undefined && !target.startsWith("/")) return /^[./\\]+$/.test(target);
  const absolute = resolve(folder ?? "/", target);
  // Deleting a link leaves what it leads to, but deleting its content doesn't.
  const deleted = target === written ? absolute : realPathOfExistingPart(absolute);
  return [place.home, place.folder].some(
    (kept) => kept && (isPathInside(kept, absolute) || isPathInside(kept, deleted)),
  );
}
