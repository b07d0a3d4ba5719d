/**
 * A model for a try by hand, with the real agent programs. It reads its moves anew for each answer,
 * so they can be changed while it runs:
 *
 *     npx tsx main/agents/testing/playModel.ts moves.json [port]
 *
 * The file lists moves like `{ "say": "I save it.", "run": "git commit -m Sort" }`; `Move` has all.
 */
import { readFileSync } from "node:fs";
import { type Move, modelSettings, playModel } from "./playedModel.js";

const [, , file = "moves.json", port = "8791"] = process.argv;
const readMoves = (): Move[] => JSON.parse(readFileSync(file, "utf8"));
const { origin } = await playModel(readMoves, Number(port));
console.log(`\
Claude Code: ANTHROPIC_BASE_URL=${origin} ANTHROPIC_API_KEY=none CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC=1
Codex:       CODEX_API_KEY=none, and in ~/.codex/config.toml:
${modelSettings.codex(origin)}
Kimi:        in ~/.kimi-code/config.toml:
${modelSettings.kimi(origin)}`);
