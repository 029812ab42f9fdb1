import { createPortal } from "react-dom";
import { inlineLayerAttribute } from "#shared/runtime/overlay/inline-keyboard.ts";
import { getInlineOverlayBridge } from "#shared/runtime/overlay/inline-overlay-bridge.ts";
import { OverlayRoot } from "./overlay-root.tsx";

/** Draws the panels of a page in the page itself, above everything else. */
export function InlineOverlayHost() {
  return createPortal(
    <div
      {...{ [inlineLayerAttribute]: "1" }}
      data-allow-shell-tab-focus="true"
      style={{ position: "fixed", inset: 0, zIndex: 2147483000, pointerEvents: "none" }}
    >
      <OverlayRoot host={getInlineOverlayBridge().host} />
    </div>,
    document.body,
  );
}
