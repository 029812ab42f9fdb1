import { observer } from "mobx-react-lite";
import type { ComponentPropsWithRef } from "react";
import type { PanelRect } from "#shared/types/overlay.ts";
import type { OpenPanels } from "../open-panels.ts";

interface AnchorBoxProps extends ComponentPropsWithRef<"div"> {
  anchor: PanelRect;
  panels: OpenPanels;
}

/** Stands where the opener's trigger is, for the floating panel to be placed by. */
export const AnchorBox = observer(function AnchorBox(props: AnchorBoxProps) {
  const { anchor, panels, ...rest } = props;
  // The host may show only a part of the window.
  const view = panels.hostBounds?.view ?? { x: 0, y: 0 };
  return (
    <div
      {...rest}
      data-overlay-chrome=""
      tabIndex={-1}
      style={{
        position: "fixed",
        left: anchor.x - view.x,
        top: anchor.y - view.y,
        width: Math.max(1, anchor.width),
        height: Math.max(1, anchor.height),
        visibility: "hidden",
        pointerEvents: "none",
      }}
    />
  );
});
