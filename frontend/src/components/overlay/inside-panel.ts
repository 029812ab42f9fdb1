import { createContext, useContext } from "react";
import {
  getOverlayClient,
  type OverlayClient,
} from "#shared/runtime/ground/overlay/overlay-client.ts";

/** The layer that panels are drawn in; null outside of panels. */
export const PanelLayer = createContext<HTMLElement | null>(null);

/** Marks a list that floats in a panel and closes itself at Escape, so that the panel stays. */
export const ownEscapeAttribute = "data-own-escape";

/**
 * How a component opens panels. Null inside a panel, wherever that is drawn: there lists and menus
 * are drawn in place.
 */
export function useOverlayClient(): OverlayClient | null {
  const isInsidePanel = useContext(PanelLayer) !== null;
  return isInsidePanel ? null : getOverlayClient();
}

/** The container for portals: what floats inside a panel stays in the panels' layer. */
export function usePortalContainer(): HTMLElement | undefined {
  return useContext(PanelLayer) ?? undefined;
}
