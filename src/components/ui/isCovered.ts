import { createContext } from "react";

/** Something else stands over the whole page, which keeps what it holds. Its dialogs wait. */
export const IsCovered = createContext(false);
