import { Chip } from "../../components/ui/Chip.js";
import type { TowerCitation } from "./sentenceParts.js";

/** Shows which entries of the record a sentence is based on. */
export function TowerCitationChips({ citations }: { citations: readonly TowerCitation[] }) {
  return citations.map(({ kind, id, chainPosition }) => (
    <Chip key={`${kind}:${id}`} tone="muted" title={id}>
      {kind === "chain" ? "chain head" : id}
      {chainPosition !== undefined && ` #${chainPosition}`}
    </Chip>
  ));
}
