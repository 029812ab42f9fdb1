import { compareStructural } from "mobx";
import { useEffect, useEffectEvent, useRef } from "react";
import { makePanelId } from "#shared/runtime/overlay/panel-id.ts";
import type { ModalPanel, OverlayEvent, PanelAction } from "#shared/types/overlay.ts";
import { useOverlayClient } from "./inside-panel.ts";

type DialogFields = Omit<ModalPanel, "id" | "kind">;

interface OverlayModalProps extends DialogFields {
  open: boolean;
  onOpenChange(open: boolean): void;
  onAction?(action: PanelAction): void;
}

/** Shows a dialog above everything else while `open`; draws nothing where it stands. */
export function OverlayModal({ open, onOpenChange, onAction, ...fields }: OverlayModalProps) {
  const client = useOverlayClient();
  const panelId = useRef<string | null>(null);
  const sentFields = useRef<DialogFields>(fields);

  const openPanel = useEffectEvent((id: string) => {
    panelId.current = id;
    sentFields.current = fields;
    void client?.openPanel({ ...fields, id, kind: "modal" });
  });
  const onEvent = useEffectEvent((event: OverlayEvent) => {
    if (!("panelId" in event) || event.panelId !== panelId.current) return;
    if (event.type === "panel:action") onAction?.(event.action);
    if (event.type === "panel:close") {
      panelId.current = null;
      onOpenChange(false);
    }
  });

  useEffect(() => {
    if (!client || !open) return;
    const stopListening = client.onEvent((event) => onEvent(event));
    openPanel(makePanelId("modal"));
    return () => {
      stopListening();
      if (panelId.current) void client.closePanel(panelId.current);
      panelId.current = null;
    };
  }, [client, open]);

  useEffect(() => {
    if (!panelId.current || compareStructural(sentFields.current, fields)) return;
    sentFields.current = fields;
    void client?.updatePanel({ ...fields, id: panelId.current, kind: "modal" });
  });

  return null;
}
