import { useContext, useEffect, useId } from "react";
import { PanelLayer } from "../overlay/inside-panel.ts";
import { PageServicesContext } from "../page-services.ts";

/**
 * Stands in whatever floats above the page: while it is there, no shortcut of the page acts, and
 * Escape closes what floats. Panels need none, since their host takes the keys for all of them.
 */
export function KeyLayer() {
  const id = useId();
  const shortcut = useContext(PageServicesContext)?.shortcut;
  const isInPanel = useContext(PanelLayer) !== null;

  useEffect(
    () => (isInPanel ? undefined : shortcut?.pushLayer(`floating-${id}`, {}, () => true)),
    [id, isInPanel, shortcut],
  );
  return null;
}
