import { createContext } from "react";

/** Which pictures may load by themselves. */
export interface PictureGate {
  mayLoad(address: string): boolean;
  /** The user wants to see those of this host. */
  letIn(address: string): void;
}

/** Stands around what an agent has written. Null around all that the user has written or opened. */
export const PictureGateContext = createContext<PictureGate | null>(null);
