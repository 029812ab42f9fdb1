import { createContext } from "react";

/** Whether another tab of its pane lies above the one that a view belongs to. */
export const IsCovered = createContext(false);
