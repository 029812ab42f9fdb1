import { useContext, useState } from "react";
import { focusPlace, isFocusNowhere, returnFocusTo } from "#shared/runtime/ground/page/focus.ts";
import { PanelLayer } from "../../components/overlay/inside-panel.ts";

/**
 * For what closes above another panel: gives the focus back to what had it there. A focus that came
 * from the page is its host's to return.
 */
export function useReturnFocusToPanel(): (event: Event) => void {
  const layer = useContext(PanelLayer);
  const [focusedBefore] = useState(() => focusPlace());

  return (event) => {
    event.preventDefault();
    if (isFocusNowhere() && layer?.contains(focusedBefore.element)) returnFocusTo(focusedBefore);
  };
}
