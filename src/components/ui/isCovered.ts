import { createContext } from "react";

/**
 * True while something else covers the whole page. The page keeps its state, and its dialogs wait.
 */
export const IsCovered = createContext(false);
