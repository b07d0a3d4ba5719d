import path from "node:path";
import type { BoardEventRecord } from "../../common/board/boardRecord.js";
import { isNonBlankText, membersOf } from "../../common/lib/json.js";

/**
 * The isolated copies that the records of boards name. Whoever wrote a board chose these paths, so
 * `main/repository/knownRepositories.ts` judges them before git runs there.
 */
const named = new Set<string>();

export function copiesNamedSoFar(): ReadonlySet<string> {
  return named;
}

/** Every reading of a record calls this, so no copy is used before it was noted. */
export function noteNamedCopy(record: BoardEventRecord): void {
  for (const copy of copiesNamedBy(record)) named.add(copy);
}

/** Also as other modules may write the same path. Links can make two places of these spellings. */
export function copiesNamedBy({ pin, workspace }: BoardEventRecord): string[] {
  const texts = [membersOf(pin).sandboxWorkspace, workspace].filter(isNonBlankText);
  return texts.flatMap((text) => [text, path.resolve(text), path.resolve(text.trim())]);
}
