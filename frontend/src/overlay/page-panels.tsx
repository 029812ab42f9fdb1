import { type ComponentType, useEffect, useState } from "react";
import { getInlineOverlayBridge } from "#shared/runtime/overlay/inline-overlay-bridge.ts";

/** Where no shell draws the panels of this page, draws them once the first one is opened. */
export function PagePanels() {
  const [Host, setHost] = useState<ComponentType | null>(null);

  useEffect(() => {
    if (Host || window.tovane?.overlay) return;
    const bridge = getInlineOverlayBridge();
    return bridge.onNeedHost(() => {
      import("./inline-overlay-host.tsx").then(
        ({ InlineOverlayHost }) => setHost(() => InlineOverlayHost),
        (error) => {
          console.error("[overlay] panels failed to load", error);
          // Their openers would wait for ever.
          void bridge.shell.closeAll("dismiss");
        },
      );
    });
  }, [Host]);

  return Host && <Host />;
}
