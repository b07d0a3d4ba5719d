import { useEffect } from "react";
import { useLocation } from "react-router";
import { useStore } from "zustand";
import type { TavrinBridge } from "../../common/bridge.js";
import { HOSTED_PLANNING_ENABLED } from "../../common/featureSwitches.js";
import { useBoard } from "../board/useBoard.js";
import { NewTaskSheet } from "./NewTaskSheet.js";
import { newTaskSheetStore } from "./newTaskSheetStore.js";
import { useRoadmapPlanner } from "./planner/useRoadmapPlanner.js";

interface Props {
  bridge: TavrinBridge;
  canPlan?: boolean;
}

/** Shows the form once a board is open. On the first screens it stays hidden. */
export function NewTaskSheetHost({ bridge, canPlan = HOSTED_PLANNING_ENABLED }: Props) {
  const { open, openCount } = useStore(newTaskSheetStore);
  const hasBoard = useBoard(({ folderPath }) => folderPath !== null);
  const planner = useRoadmapPlanner();
  const { pathname } = useLocation();
  const isFirstScreen = pathname === "/welcome" || pathname === "/setup";
  // biome-ignore lint/correctness/useExhaustiveDependencies: removes the plan each time the form opens
  useEffect(planner.reset, [openCount]);
  // The form stays mounted while it is hidden, so that nothing typed is lost.
  return (
    open && (
      <NewTaskSheet
        key={openCount}
        bridge={bridge}
        visible={hasBoard && !isFirstScreen}
        planner={canPlan ? planner : undefined}
      />
    )
  );
}
