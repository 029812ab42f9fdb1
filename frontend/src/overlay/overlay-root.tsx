import { observer } from "mobx-react-lite";
import { type PointerEvent, Suspense, useEffect, useLayoutEffect, useState } from "react";
import { textFields } from "#shared/runtime/ground/page/text-fields.ts";
import { watchWriting } from "#shared/runtime/ground/page/writing-pause.ts";
import { buttons } from "#shared/runtime/ground/page/writing-place.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";
import { isInteractivePanel } from "#shared/types/overlay.ts";
import type { OverlayHostBridge } from "#shared/types/overlay-host.ts";
import { PanelLayer } from "../components/overlay/inside-panel.ts";
import { fontSizes } from "../components/tokens/sizes.ts";
import { TooltipGroup } from "../components/tooltip/tooltip-group.tsx";
import { installEscapeKey } from "./escape-key.ts";
import { HeldShortcutFocusSink } from "./held-shortcut-focus-sink.tsx";
import { type OpenPanel, OpenPanels } from "./open-panels.ts";
import { PanelErrorBoundary } from "./panel-error-boundary.tsx";
import { PanelFrame } from "./panel-frame.tsx";
import { relayKeys } from "./relay-keys.ts";
import { OverlayWindowControls } from "./window-controls.tsx";
import "./register-contents.ts";

/** Draws all open panels, one above the other, for whichever host it is given. */
export const OverlayRoot = observer(function OverlayRoot({ host }: { host: OverlayHostBridge }) {
  const [panels] = useState(() => new OpenPanels(host));
  const [layer, setLayer] = useState<HTMLElement | null>(null);

  useEffect(watchWriting, []);

  useEffect(() => {
    if (!layer) return;
    // First, as it keeps an Escape that was pressed after letters which have yet to come.
    const stopRelay = relayKeys(panels);
    const removeEscapeKey = installEscapeKey(panels, layer);
    const stopPresses = passOnLatePresses(panels);
    const disconnect = panels.connect();
    return () => {
      disconnect();
      stopPresses();
      removeEscapeKey();
      stopRelay?.();
    };
  }, [panels, layer]);

  const hasDialog = panels.list.some(({ spec }) => spec.kind === "modal");
  // Here for all dialogs, since they don't go in the order in which they came.
  useLayoutEffect(() => (hasDialog ? keepPageFromScrolling() : undefined), [hasDialog]);

  return (
    <div
      ref={setLayer}
      style={{ fontSize: fontSizes.body }}
      onPointerDown={(event) => tellPress(event, panels)}
      // A dialog of the page below hides everything else from screen readers, but not what lies here.
      {...(!hasDialog && { "data-radix-aria-hidden-exclude": "" })}
    >
      <HeldShortcutFocusSink />
      <PanelLayer value={layer}>
        <TooltipGroup>
          {panels.list.map((panel) => (
            <PanelErrorBoundary key={panel.spec.id} panelId={panel.spec.id} panels={panels}>
              <Suspense fallback={<ComingPanel panel={panel} panels={panels} />}>
                <PanelFrame panel={panel} panels={panels} />
              </Suspense>
            </PanelErrorBoundary>
          ))}
        </TooltipGroup>
      </PanelLayer>
      {hasDialog && <OverlayWindowControls host={host} />}
    </div>
  );
});

/** A panel whose code is on its way. A host that waits for it would take the page for dead. */
function ComingPanel({ panel, panels }: { panel: OpenPanel; panels: OpenPanels }) {
  const { spec, openNumber } = panel;
  // biome-ignore lint/correctness/useExhaustiveDependencies: each open is answered, each time
  useEffect(() => {
    if (!panels.host.inline) panels.emit({ type: "panel:opened", panelId: spec.id });
  }, [openNumber]);
  return null;
}

function tellPress(event: PointerEvent, panels: OpenPanels) {
  const { defaultPrevented, target } = event;
  const isTaken =
    defaultPrevented ||
    (target as Element).closest(`${buttons}, ${textFields}`) ||
    panels.list.some(({ spec }) => isInteractivePanel(spec));
  if (!isTaken) panels.tellPress(event);
}

/** The view that has filled the window takes presses for a moment longer, on a busy machine a long one. */
function passOnLatePresses(panels: OpenPanels): Disposer {
  const onPress = ({ button, clientX: x, clientY: y, detail, target }: MouseEvent) => {
    const isOnPanel = target !== document.documentElement && target !== document.body;
    if (panels.host.inline || isOnPanel || button !== 0 || !panels.fillsWindow) return;
    // The second press of a double click was meant for the panel that the first has closed.
    if (detail > 1) return;
    const isOpen = panels.list.some(({ spec }) => isInteractivePanel(spec));
    if (!isOpen) panels.emit({ type: "panel:press", x, y, isLate: true });
  };
  window.addEventListener("mousedown", onPress, { capture: true });
  return () => window.removeEventListener("mousedown", onPress, { capture: true });
}

function keepPageFromScrolling(): Disposer {
  const { style } = document.body;
  const overflow = style.overflow;
  style.overflow = "hidden";
  return () => {
    style.overflow = overflow;
  };
}
