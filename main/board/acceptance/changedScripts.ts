import { type JsonObject, membersOf, parseJson } from "../../../common/lib/json.js";
import type { CopyView } from "../../copies/copyView.js";
import type { MergePreview } from "../../merging/mergePreview.js";

/** The programs that run the scripts of `package.json`. */
const RUNNERS: ReadonlySet<string> = new Set(["npm", "pnpm", "yarn", "bun"]);

/**
 * The scripts of `package.json` that the checks run and a merge would change. Whoever changes them
 * decides what the checks test.
 */
export async function changedScripts(
  { git }: CopyView,
  { before, after }: Pick<MergePreview, "before" | "after">,
  commands: readonly (readonly string[])[],
): Promise<string[]> {
  const calls = commands.filter(([program = ""]) => RUNNERS.has(program));
  if (calls.length === 0) return [];
  const scriptsIn = async (tree: string): Promise<JsonObject> => {
    const text = await git(["show", `${tree}:package.json`]).catch(() => "");
    return membersOf(membersOf(parseJson(text)).scripts);
  };
  const [was, is] = await Promise.all([scriptsIn(before), scriptsIn(after)]);
  const run = new Set<string>();
  const follow = (words: readonly string[]) => {
    for (const [name, script] of Object.entries(was)) {
      // `npm test` also runs `pretest` and `posttest`.
      const isRun = words.includes(name) || words.includes(name.replace(/^(?:pre|post)/, ""));
      if (!isRun || run.has(name)) continue;
      run.add(name);
      follow(`${script}`.split(/[\s"'&|;()]+/));
    }
  };
  follow(calls.flat());
  return [...run].filter((name) => was[name] !== is[name]);
}
