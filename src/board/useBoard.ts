import { useEffect } from "react";
import { useStore } from "zustand";
import { knowBoardAgents } from "../agents/agentNames.js";
import { type Board, createBoardClient } from "./boardClient.js";

/** All screens show this one board. */
export const boardClient = createBoardClient();
boardClient.subscribe(({ opsSnapshot }) => knowBoardAgents(opsSnapshot?.agents ?? []));

/**
 * The page's board. Choose what you need of it: a component is drawn anew only when that changes.
 */
export function useBoard(): Board;
export function useBoard<T>(choose: (board: Board) => T): T;
export function useBoard(choose: (board: Board) => unknown = (board) => board): unknown {
  useEffect(() => boardClient.start(), []);
  return useStore(boardClient, choose);
}
