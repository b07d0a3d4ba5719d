/** `inside`: a folder is the board or lies in it. `holds`: the folder contains the board. */
export type BoardOverlap = "inside" | "holds";

/** What the operator can't have in such a repository. */
export function boardOverlapText(overlap: BoardOverlap): string {
  const where =
    overlap === "holds"
      ? "Your board lies in this repository"
      : "This repository lies in your board";
  return `${where}, so Ostrand can’t merge agents’ work there, and doesn’t start Codex or Kimi.`;
}
