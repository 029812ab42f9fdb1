import { createContext } from "react";

/** Whether the composer's toolbar is so narrow that its controls shorten themselves. */
export const CompactToolbar = createContext(false);
