import {
  type OverlayEvent,
  type PanelCloseReason,
  PanelContentKey,
  type WidgetPanel,
} from "../../../types/overlay.ts";
import type { Disposer } from "../stores/disposers.ts";
import type { ToastMessage } from "../toasts/toast-store.ts";
import { type ToastHostAction, toToastView, undoActionId } from "../toasts/toast-view.ts";
import { getOverlayClient } from "./overlay-client.ts";
import { riseAbove, watchRoom } from "./toast-room.ts";

const panel = { id: "toast-host-panel", kind: "widget" } as const;
const width = 396;
const firstToastHeight = 120;
const nextToastHeight = 72;
/** What Escape has closed comes back with the next toast, while the user still knows what it was about. */
const closedToastsLastMs = 60_000;

/** Shows the page's toasts in one panel, above everything else in the window. */
export class OverlayToasts {
  /** Oldest first. */
  private toasts: ToastMessage[] = [];
  private isPanelOpen = false;
  private closedAt = 0;
  private height = 0;
  /** Once for each toast: a panel that can't be drawn closes at every try. */
  private mayReopen = false;
  private stopListening: Disposer | null = null;
  private stopWatching: Disposer | null = null;

  present(toast: ToastMessage) {
    if (!this.isPanelOpen && Date.now() - this.closedAt > closedToastsLastMs) this.toasts = [];
    this.stopListening ??= getOverlayClient()?.onEvent((event) => this.onEvent(event)) ?? null;
    this.toasts = [...this.toasts.filter((other) => !isReplacedBy(other, toast)), toast];
    this.mayReopen = true;
    this.sync();
  }

  dismiss(id: string) {
    this.toasts = this.toasts.filter((toast) => toast.id !== id);
    if (this.isPanelOpen || this.toasts.length === 0) this.sync();
  }

  close() {
    this.stopListening?.();
    this.stopListening = null;
    this.toasts = [];
    this.sync();
  }

  private onEvent(event: OverlayEvent) {
    if (!("panelId" in event) || event.panelId !== panel.id) return;
    if (event.type === "panel:close") this.onPanelClosed(event.reason);
    if (event.type === "panel:layout") this.height = event.height;
    if (event.type !== "panel:action") return;
    const action = event.action as ToastHostAction;
    if (action.type === "dismiss") this.dismiss(action.id);
    else this.runAction(action.id, action.actionId);
  }

  /** Whoever closes all panels of the window does not mean a toast that has just come. */
  private onPanelClosed(reason: PanelCloseReason) {
    this.markClosed();
    if (!this.mayReopen || reason === "escape") return;
    this.mayReopen = false;
    queueMicrotask(() => this.sync());
  }

  private runAction(toastId: string, actionId: string) {
    const toast = this.toasts.find(({ id }) => id === toastId);
    if (!toast) return;
    if (actionId === undoActionId) toast.onUndo?.();
    else toast.actions?.find(({ id }) => id === actionId)?.onClick?.();
    this.dismiss(toastId);
  }

  private sync() {
    const client = getOverlayClient();
    if (!client) return;
    if (this.toasts.length === 0) {
      // Even if it seems closed: the answer to an earlier close may come after the panel was opened again.
      void client.closePanel(panel.id);
      this.markClosed();
      return;
    }
    this.height = firstToastHeight + nextToastHeight * (this.toasts.length - 1);
    const content: Pick<WidgetPanel, "contentProps" | "width" | "height" | "rise"> = {
      contentProps: { toasts: this.toasts.map(toToastView) },
      width,
      height: this.height,
      rise: riseAbove(width, this.height),
    };
    if (this.isPanelOpen) {
      void client.updatePanel({ ...panel, ...content });
      return;
    }
    this.isPanelOpen = true;
    void client.openPanel({
      ...panel,
      ...content,
      contentKey: PanelContentKey.ToastHost,
      focusOnOpen: false,
      preserveFocusOnInteraction: true,
    });
    // The stack has told its own size since, and keeps that.
    this.stopWatching = watchRoom(
      () => void client.updatePanel({ ...panel, rise: riseAbove(width, this.height) }),
    );
  }

  private markClosed() {
    this.isPanelOpen = false;
    this.closedAt = Date.now();
    this.stopWatching?.();
    this.stopWatching = null;
  }
}

/** Who presses in vain once more shall not read the same sentence twice. */
function isReplacedBy(other: ToastMessage, toast: ToastMessage): boolean {
  if (other.id === toast.id) return true;
  const saysSame = (["message", "title", "description"] as const).every(
    (text) => other[text] === toast[text],
  );
  return saysSame && !isOwnOffer(other) && !isOwnOffer(toast);
}

function isOwnOffer({ isOwnOffer, onUndo }: ToastMessage): boolean {
  return isOwnOffer === true || onUndo !== undefined;
}
