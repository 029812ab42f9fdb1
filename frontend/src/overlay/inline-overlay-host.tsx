import { I18nProvider } from "@lingui/react";
import { observer } from "mobx-react-lite";
import { createPortal } from "react-dom";
import { i18n } from "#shared/locale/i18n.ts";
import { inlineLayerAttribute } from "#shared/runtime/ground/overlay/inline-keyboard.ts";
import { getInlineOverlayBridge } from "#shared/runtime/ground/overlay/inline-overlay-bridge.ts";
import { useShortcutLayer } from "../components/shortcut/use-shortcut.ts";
import { documentLayers } from "../components/tokens/layers.ts";
import { OverlayRoot } from "./overlay-root.tsx";

/** Draws the panels of a page in the page itself, above everything else. */
export const InlineOverlayHost = observer(function InlineOverlayHost() {
  const { host, keyboard } = getInlineOverlayBridge();
  useShortcutLayer(keyboard.hasInteractivePanel ? "panels" : null, {});

  return createPortal(
    <div
      {...{ [inlineLayerAttribute]: "1" }}
      data-allow-shell-tab-focus="true"
      style={{ position: "fixed", inset: 0, zIndex: documentLayers.panels, pointerEvents: "none" }}
    >
      <I18nProvider i18n={i18n}>
        <OverlayRoot host={host} />
      </I18nProvider>
    </div>,
    document.body,
  );
});
