import { useLocation } from "react-router-dom";
import { useStore } from "zustand";
import type { TavrinBridge } from "../../common/bridge.js";
import { useBoard } from "../board/useBoard.js";
import { NewTaskSheet } from "./NewTaskSheet.js";
import { newTaskSheetStore } from "./newTaskSheetStore.js";

/** Shows the sheet as soon as a board is there; until then, and on the first screens, it waits. */
export function NewTaskSheetHost({ bridge }: { bridge: TavrinBridge }) {
  const { open, openCount } = useStore(newTaskSheetStore);
  const hasBoard = useBoard(({ folderPath }) => folderPath !== null);
  const { pathname } = useLocation();
  const isFirstScreen = pathname === "/welcome" || pathname === "/setup";
  // What was typed stays with the sheet while it waits.
  return (
    open && <NewTaskSheet key={openCount} bridge={bridge} visible={hasBoard && !isFirstScreen} />
  );
}
