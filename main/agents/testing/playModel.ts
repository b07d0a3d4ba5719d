/**
 * A model for a try by hand, with the real agent programs. It reads its moves anew for each answer,
 * so they can be changed while it runs:
 *
 *     npx tsx main/agents/testing/playModel.ts moves.json [port]
 *
 * The file lists moves like `{ "say": "I save it.", "run": "git commit -m Sort" }`; `Move` has all.
 */
import { readFileSync } from "node:fs";
import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import { type Move, modelSettings, playModel } from "./playedModel.js";

const [, , file = "moves.json", port = "8791"] = process.argv;
let moves: Move[] = [];

/** While the file can't be read, perhaps because it is being written, the last moves stay. */
function readMoves(): Move[] {
  try {
    moves = JSON.parse(readFileSync(file, "utf8"));
  } catch (error) {
    console.error(`No moves from ${file}: ${errorMessageOf(error)}
It should hold a list like [{ "say": "I save it.", "run": "git commit -m Sort" }]`);
  }
  return moves;
}

readMoves();
const { origin } = await playModel(readMoves, Number(port));
console.log(`\
Claude Code: ANTHROPIC_BASE_URL=${origin} ANTHROPIC_API_KEY=none CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC=1
Codex:       CODEX_API_KEY=none, and in ~/.codex/config.toml:
${modelSettings.codex(origin)}
Kimi:        in ~/.kimi-code/config.toml:
${modelSettings.kimi(origin)}`);
