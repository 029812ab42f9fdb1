/*
 * Holds a panel in the overlay above the divider and turns what the pointer does there into calls
 * on the resizable container. "sync" opens the panel for a measured place, and the overlay's
 * events come back through "onEvent", which passes actions on to "drag". While a drag lasts,
 * "sync" does nothing and the whole panel takes the pointer; at its end the narrow strip returns
 * and the owner is asked to measure again. The owner must call "dispose" when done.
 */
import { getOverlayClient } from "#shared/runtime/ground/overlay/overlay-client.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";
import {
  type OverlayEvent,
  type PanelAction,
  PanelContentKey,
  type WidgetPanel,
} from "#shared/types/overlay.ts";
import type { ResizableContainerHandle } from "../../components/resizable/resizable-container.tsx";

const panel = { id: "chat-work-resize-handle", kind: "widget" } as const;

/** The other half of the handle lies over the conversation, where the page takes the pointer itself. */
const stripWidth = 10;

type Place = Pick<DOMRect, "left" | "top" | "width" | "height">;

/** The half of the divider's handle that a native view covers, drawn above that. */
export class SplitResizeWidget {
  private isOpen = false;
  private isDragging = false;
  /**
   * Kept from the last "sync", so that "endDrag" can put back what "beginDrag" cleared.
   */
  private restingInsets: WidgetPanel["hitTestInsets"] = {};
  private stopListening: Disposer | null = null;

  constructor(
    private readonly getHandle: () => ResizableContainerHandle | null,
    private readonly onResync: () => void,
  ) {}

  /**
   * Opening anew during a drag would bring back the narrow strip, and the pointer would soon be
   * outside it.
   */
  sync({ left, top, width, height }: Place, dividerX: number) {
    const client = getOverlayClient();
    if (!client || this.isDragging) return;
    this.stopListening ??= client.onEvent((event) => this.onEvent(event));
    // An area from 100 to 1100 with the divider at 600 gives 500 on the left and 490 on the right:
    // the 10px between them take the pointer. Near an edge neither goes below 0.
    this.restingInsets = {
      left: Math.max(0, Math.round(dividerX - left)),
      right: Math.max(0, Math.round(left + width - dividerX - stripWidth)),
    };
    this.isOpen = true;
    void client.openPanel({
      ...panel,
      contentKey: PanelContentKey.SplitResizeHandle,
      x: Math.round(left),
      y: Math.round(top),
      width: Math.round(width),
      height: Math.round(height),
      hitTestInsets: this.restingInsets,
      focusOnOpen: false,
      preserveFocusOnInteraction: true,
    });
  }

  hide() {
    this.endDrag();
    if (!this.isOpen) return;
    // Cleared before the panel is closed, so that the close event that follows isn't taken for one
    // from elsewhere and answered with a resync.
    this.isOpen = false;
    void getOverlayClient()?.closePanel(panel.id, "request");
  }

  dispose() {
    this.hide();
    this.stopListening?.();
    this.stopListening = null;
  }

  private onEvent(event: OverlayEvent) {
    if (!("panelId" in event) || event.panelId !== panel.id) return;
    if (event.type === "panel:action") this.drag(event.action);
    if (event.type !== "panel:close" || !this.isOpen) return;
    this.isOpen = false;
    // Something else closed the panel, and a new measurement can open it again. During a drag this
    // waits for the resync at its end.
    if (!this.isDragging) this.onResync();
  }

  private drag({ type, dx }: PanelAction) {
    if (type === "grab-start") this.beginDrag();
    // A missing or unreadable distance counts as 0, so NaN never reaches the container.
    if (type === "grab-move" && this.isDragging) this.getHandle()?.resizeBy(Number(dx) || 0);
    if (type !== "grab-end" || !this.isDragging) return;
    this.endDrag();
    // The insets just put back are those from before the drag. The divider has moved since, so it
    // must be measured again.
    requestAnimationFrame(() => this.onResync());
  }

  /** Meanwhile the pointer may be anywhere above the panes. */
  private beginDrag() {
    // Without a handle no drag begins, and the moves and the end that follow are then ignored.
    const handle = this.getHandle();
    if (this.isDragging || !handle) return;
    this.isDragging = true;
    this.setInsets({});
    handle.beginResize();
  }

  private endDrag() {
    // Makes a second call harmless, so "hide" can call this whether or not a drag is under way.
    if (!this.isDragging) return;
    this.isDragging = false;
    this.getHandle()?.endResize();
    this.setInsets(this.restingInsets);
  }

  private setInsets(hitTestInsets: WidgetPanel["hitTestInsets"]) {
    void getOverlayClient()?.updatePanel({ ...panel, hitTestInsets });
  }
}
