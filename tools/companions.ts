import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { build, type InlineConfig } from "vite";
import { fixedAnswer, hookAnswer, withoutAsking } from "../common/guard/guardAnswers.js";
import { START_LABEL } from "../main/platform/processTable.js";
import { writeFileAtomic } from "../main/platform/wholeFiles.js";

interface Companion {
  /** The command that coding tools start. */
  program: string;
  entry: string;
  script: string;
}

const GUARD = "corvane-hook.cjs";

/** The reason that the operator reads when the guard's program gives no answer. */
const FAILED =
  'its program didn\'t start, or ended early. If that happens with every command, delete the folder "build" in Ostrand\'s checkout and run "npm start" there, which builds it again';

const COMPANIONS: readonly Companion[] = [
  {
    program: "corvane-connect",
    entry: "companions/connect/main.ts",
    script: "corvane-connect.mjs",
  },
  // The console never ends processes whose command line contains this name.
  { program: "tavrin-mcp", entry: "companions/server/main.ts", script: "tavrin.mcp.mjs" },
  { program: "corvane-hook", entry: "companions/hook/main.ts", script: GUARD },
];

/**
 * Builds the companion programs, which coding tools start without the console. Each is a single
 * file without dependencies. A coding tool may start one at any time, so files are replaced in one
 * step.
 */
export async function buildCompanions(folder: string): Promise<void> {
  // On Windows a hook must be a native program, which needs an installer.
  if (process.platform === "win32") return;
  await mkdir(folder, { recursive: true });
  await Promise.all(
    COMPANIONS.map(async (companion) => {
      const { program, script } = companion;
      await writeFileAtomic(join(folder, script), await bundled(companion));
      await writeFileAtomic(join(folder, program), launcherOf(script), { mode: 0o755 });
    }),
  );
}

async function bundled({ entry, script }: Companion): Promise<string> {
  const config: InlineConfig = {
    logLevel: "warn",
    configFile: false,
    publicDir: false,
    ssr: { noExternal: true },
    build: {
      ssr: entry,
      target: "node20",
      write: false,
      // The guard starts before each tool call. A shorter text is parsed sooner, and Node.js loads
      // this older format sooner.
      minify: script === GUARD,
      rollupOptions: { output: { codeSplitting: false, format: script === GUARD ? "cjs" : "es" } },
    },
  };
  const [built] = [await build(config)].flat();
  const files = built && "output" in built ? built.output : [];
  const [file] = files;
  if (file?.type !== "chunk" || files.length !== 1) throw new Error(`${entry} isn't one file`);
  return file.code;
}

/**
 * A shell script that runs the program with the Node.js of this build or, if that no longer exists,
 * with any other. `NODE_OPTIONS` is meant for the project in which a coding tool works, and could
 * keep the program from starting.
 */
function launcherOf(script: string): string {
  return `#!/bin/sh
unset NODE_OPTIONS
node=${quoted(process.execPath)}
[ -x "$node" ] || node=node
file=$0
[ -h "$file" ] && file=$(readlink -f "$file")
script="\${file%/*}/${script}"
${script === GUARD ? ASK_IF_IT_FAILS : ""}exec "$node" "$script" "$@"
`;
}

const failure = fixedAnswer("guard.error", FAILED);
const UNRECORDED = "only the guard's program writes it.";

/**
 * Claude Code runs a command when its hook ends with any status but 0 and 2. Status 2 wouldn't do
 * either: a guard that can't start would block every command in every project.
 */
const ASK_IF_IT_FAILS = `if [ "$1" = pretooluse ]; then
  answer=$("$node" "$script" "$@")
  status=$?
  case $status in 0 | 2) ;; *)
    answer=${quoted(hookAnswer(failure, UNRECORDED))}
    [ -z "$${START_LABEL}" ] || answer=${quoted(hookAnswer(withoutAsking(failure), UNRECORDED))}
    status=0 ;;
  esac
  [ -z "$answer" ] || printf '%s\\n' "$answer"
  exit $status
fi
`;

function quoted(text: string): string {
  return `'${text.replaceAll("'", `'"'"'`)}'`;
}
