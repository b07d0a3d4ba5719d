import type { BoardEventRecord } from "../../common/board/boardRecord.js";
import { membersOf, textOrAbsent } from "../../common/lib/json.js";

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
  const copy = copyNamedBy(record);
  if (copy !== undefined) named.add(copy);
}

export function copyNamedBy({ pin, workspace }: BoardEventRecord): string | undefined {
  return textOrAbsent(membersOf(pin).sandboxWorkspace) ?? textOrAbsent(workspace);
}
