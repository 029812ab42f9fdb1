import { compareStructural } from "mobx";
import { type RefObject, useEffect, useEffectEvent, useRef } from "react";
import { makePanelId } from "#shared/runtime/ground/overlay/panel-id.ts";
import type {
  OverlayEvent,
  PanelAction,
  PanelCloseReason,
  PanelPatch,
  PanelSpec,
} from "#shared/types/overlay.ts";
import { followAnchor } from "./follow-anchor.ts";
import { useOverlayClient } from "./inside-panel.ts";

interface OwnPanel {
  open: boolean;
  /** What it hangs from, and goes with when that is scrolled. */
  anchor?: RefObject<Element | null>;
  kind: "menu" | "modal" | "popover" | "switcher" | "tooltip";
  /** Read when the panel opens; null keeps it closed. */
  describe(id: string): PanelSpec | null;
  /** The part of it that is sent again when it changes. */
  liveFields: object;
  /** What is read from the page and sent along with such a change. */
  measure?(): object | null;
  onAction?(action: PanelAction): void;
  onClose(reason: PanelCloseReason): void;
}

/** The panel of one component: it is there while `open`, and goes with the component. */
export function useOwnPanel(panel: OwnPanel) {
  const { open, anchor, kind, describe, liveFields, measure, onAction, onClose } = panel;
  const client = useOverlayClient();
  const panelId = useRef<string | null>(null);
  const sentFields = useRef(liveFields);

  const openPanel = useEffectEvent((id: string) => {
    const spec = describe(id);
    if (!spec) return;
    panelId.current = id;
    sentFields.current = liveFields;
    void client?.openPanel(spec);
  });
  const onEvent = useEffectEvent((event: OverlayEvent) => {
    if (!("panelId" in event) || event.panelId !== panelId.current) return;
    if (event.type === "panel:action") onAction?.(event.action);
    if (event.type !== "panel:close") return;
    panelId.current = null;
    onClose(event.reason);
  });

  useEffect(() => {
    if (!client || !open) return;
    const stopListening = client.onEvent((event) => onEvent(event));
    const id = makePanelId(kind);
    openPanel(id);
    const stopFollowing =
      anchor?.current &&
      followAnchor(anchor.current, (rect) => {
        void client.updatePanel({ id, kind, anchor: rect } as PanelPatch);
      });
    return () => {
      stopListening();
      stopFollowing?.();
      if (panelId.current) void client.closePanel(panelId.current);
      panelId.current = null;
    };
  }, [client, open, kind, anchor]);

  useEffect(() => {
    if (!panelId.current || compareStructural(sentFields.current, liveFields)) return;
    sentFields.current = liveFields;
    const patch = { ...liveFields, ...measure?.(), id: panelId.current, kind };
    void client?.updatePanel(patch as PanelPatch);
  });
}
