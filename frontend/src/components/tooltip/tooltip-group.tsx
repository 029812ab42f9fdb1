import { createContext, type ReactNode, useState } from "react";
import { TooltipTurns } from "./tooltip-turns.ts";

export const TurnsContext = createContext(new TooltipTurns());

/** Lets the tooltips of a page share their timing; each page has one at its root. */
export function TooltipGroup({ children }: { children: ReactNode }) {
  const [turns] = useState(() => new TooltipTurns());
  return <TurnsContext value={turns}>{children}</TurnsContext>;
}
