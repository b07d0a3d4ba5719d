import type { Artifact } from "../../project/artifact.js";

/** The candidates side by side, with the one that the operator chose. */
interface CompareLayout {
  columns: readonly { artifact: Artifact; chosen: boolean }[];
  chosen?: Artifact;
  /** The summaries of the rejected candidates. */
  alternatives: readonly string[];
}

export function compareColumns(artifacts: readonly Artifact[], chosenId?: string): CompareLayout {
  const chosen = artifacts.find(({ id }) => id === chosenId);
  return {
    columns: artifacts.map((artifact) => ({ artifact, chosen: artifact === chosen })),
    ...(chosen && { chosen }),
    alternatives: chosen
      ? artifacts.filter((artifact) => artifact !== chosen).map(({ summary }) => summary)
      : [],
  };
}
