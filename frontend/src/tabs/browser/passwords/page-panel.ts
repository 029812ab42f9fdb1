/*
 * Lets a caller open, move and close one overlay panel without handling ids. The current id
 * decides everything: showing opens a panel if there is none and updates it otherwise, and events
 * reach the listener only if they carry that id. The owner must dispose of it to end the
 * listening.
 */
import { getOverlayClient } from "#shared/runtime/ground/overlay/overlay-client.ts";
import { makePanelId } from "#shared/runtime/ground/overlay/panel-id.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";
import { type OverlayEvent, PanelContentKey, type PanelRect } from "#shared/types/overlay.ts";

type PanelEvent = Extract<OverlayEvent, { panelId: string }>;

/** A panel above a web page, which stays usable around it and keeps the keyboard. */
export class PagePanel {
  private panelId: string | null = null;
  private readonly client = getOverlayClient();
  private readonly stopListening: Disposer | undefined;

  constructor(
    private readonly name: string,
    /** A press in it leaves the keyboard to the page. */
    private readonly preserveFocusOnInteraction: boolean,
    listener: (event: PanelEvent) => void,
  ) {
    this.stopListening = this.client?.onEvent((event) => {
      if (!("panelId" in event) || event.panelId !== this.panelId) return;
      // Cleared before the listener runs, so a listener that shows the panel again opens a new one
      // and does not update the closed one.
      if (event.type === "panel:close") this.panelId = null;
      listener(event);
    });
  }

  dispose() {
    this.close();
    this.stopListening?.();
  }

  /** Its content tells how high it really is. */
  show({ height, ...place }: PanelRect, contentProps: object) {
    const panel = { kind: "widget", ...place, contentProps: { ...contentProps } } as const;
    if (this.panelId) return void this.client?.updatePanel({ id: this.panelId, ...panel });
    this.panelId = makePanelId(this.name);
    void this.client?.openPanel({
      id: this.panelId,
      ...panel,
      height,
      contentKey: PanelContentKey.AutofillOverlay,
      focusOnOpen: false,
      preserveFocusOnInteraction: this.preserveFocusOnInteraction,
    });
  }

  close() {
    // The id is forgotten before the client is asked to close, so a later close event for it is
    // ignored and a second call does nothing.
    const { panelId } = this;
    this.panelId = null;
    if (panelId) void this.client?.closePanel(panelId);
  }
}
