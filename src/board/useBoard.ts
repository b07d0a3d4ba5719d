import { useEffect } from "react";
import { useStore } from "zustand";
import { knowBoardAgents } from "../agents/agentNames.js";
import { type Board, createBoardClient } from "./boardClient.js";

/** The one board that all pages show. */
export const boardClient = createBoardClient();
boardClient.subscribe(({ opsSnapshot }) => knowBoardAgents(opsSnapshot?.agents ?? []));

/**
 * The page's board. Select only what the component needs: it then re-renders only when that
 * changes.
 */
export function useBoard(): Board;
export function useBoard<T>(choose: (board: Board) => T): T;
export function useBoard(choose: (board: Board) => unknown = (board) => board): unknown {
  useEffect(() => boardClient.start(), []);
  return useStore(boardClient, choose);
}
