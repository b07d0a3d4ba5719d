/*
 * Shows the state of one run as a chip, taking label, mark and tone from shownRunState and passing
 * them to Chip, so it chooses no wording itself.
 */
import type { RunRecord } from "../../common/runs/runs.js";
import { Chip } from "../components/ui/Chip.js";
import { shownRunState } from "../runs/runTexts.js";

interface Props {
  run: Pick<RunRecord, "status" | "waitMessage" | "returnLane">;
  /** Whether the data about the runs is current. */
  fresh?: boolean;
  bare?: boolean;
}

export function RunStateChip({ run, fresh, bare = false }: Props) {
  const { label, mark, tone } = shownRunState(run, fresh);
  return (
    <Chip bare={bare} tone={tone} mark={mark}>
      {label}
    </Chip>
  );
}
