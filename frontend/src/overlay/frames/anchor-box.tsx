import type { ComponentPropsWithRef } from "react";
import type { PanelRect } from "#shared/types/overlay.ts";

interface AnchorBoxProps extends ComponentPropsWithRef<"div"> {
  anchor: PanelRect;
}

/** Stands where the opener's trigger is, for the floating panel to be placed by. */
export function AnchorBox({ anchor, ...rest }: AnchorBoxProps) {
  return (
    <div
      {...rest}
      data-overlay-chrome=""
      tabIndex={-1}
      style={{
        position: "fixed",
        left: anchor.x,
        top: anchor.y,
        width: Math.max(1, anchor.width),
        height: Math.max(1, anchor.height),
        visibility: "hidden",
        pointerEvents: "none",
      }}
    />
  );
}
