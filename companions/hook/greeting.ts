import { isJsonObject } from "../../common/lib/json.js";
import { repositoryBesideCopy } from "../../common/repository/copyPlaces.js";
import { walkWithSecondLook } from "../../main/board/lanes/secondLook.js";
import { readProjectTruth } from "../../main/board/projectTruth.js";
import { isPathInside, realOrResolved } from "../../main/platform/paths.js";
import { eventPathOf } from "../../main/record/headRecords.js";
import { AGENT_LINES, projectTruthText, TRUTH_LINE } from "../agentLines.js";

const TRUTH_MAX_LENGTH = 4000;

/**
 * The text that Claude Code gives its agent at the start of a session. Empty outside of the board's
 * projects.
 */
export async function greetingFor(folder: string, board: string): Promise<string> {
  const { anchorValid, chained } = await walkWithSecondLook(eventPathOf(board));
  if (!anchorValid) return "";
  const copies = chained.flatMap(({ type, pin }) =>
    type === "dispatch" && isJsonObject(pin) && typeof pin.sandboxWorkspace === "string"
      ? [pin.sandboxWorkspace]
      : [],
  );
  const places = new Set(copies.flatMap((copy) => [copy, repositoryBesideCopy(copy) ?? copy]));
  const here = realOrResolved(folder);
  if (![...places].some((place) => isPathInside(here, place))) return "";
  const truth = await readProjectTruth(board);
  const known = truth.present ? projectTruthText(truth) : "";
  const lines = [...AGENT_LINES];
  if (known.length > TRUTH_MAX_LENGTH) lines.push(TRUTH_LINE);
  if (known) lines.push(known.slice(0, TRUTH_MAX_LENGTH));
  return `${lines.join("\n")}\n`;
}
