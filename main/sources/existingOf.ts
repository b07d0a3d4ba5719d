import { stat } from "node:fs/promises";
import path from "node:path";

/** Those of the names that a folder has. */
export async function existingOf<Name extends string>(
  root: string,
  names: readonly Name[],
): Promise<Set<Name>> {
  const found = await Promise.all(
    names.map((name) =>
      stat(path.join(root, name)).then(
        () => [name],
        () => [],
      ),
    ),
  );
  return new Set(found.flat());
}
