import type { ModalPanel, PanelAction } from "#shared/types/overlay.ts";
import { useOwnPanel } from "./use-own-panel.ts";

interface OverlayModalProps extends Omit<ModalPanel, "id" | "kind"> {
  open: boolean;
  onOpenChange(open: boolean): void;
  onAction?(action: PanelAction): void;
}

/** Shows a dialog above everything else while `open`; draws nothing where it stands. */
export function OverlayModal({ open, onOpenChange, onAction, ...fields }: OverlayModalProps) {
  useOwnPanel({
    open,
    kind: "modal",
    describe: (id) => ({ ...fields, id, kind: "modal" }),
    liveFields: fields,
    onAction,
    onClose: () => onOpenChange(false),
  });
  return null;
}
