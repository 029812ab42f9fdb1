import { action, computed, observableRef } from "mobx";
import type { KeyRelay } from "#shared/runtime/ground/overlay/key-relay.ts";
import { MissingCodeError } from "#shared/runtime/ground/page/fetch-code.ts";
import { typeIntoDialog } from "#shared/runtime/ground/page/type-into-dialog.ts";
import { type Disposer, Disposers } from "#shared/runtime/ground/stores/disposers.ts";
import {
  type OverlayEvent,
  type OverlayHostBounds,
  type PanelAction,
  type PanelCloseReason,
  PanelContentKey,
  type PanelPatch,
  type PanelSpec,
  takesText,
} from "#shared/types/overlay.ts";
import type { OverlayHostBridge } from "#shared/types/overlay-host.ts";
import { getPanelContent, renewPanelContent } from "./panel-content.ts";

export interface OpenPanel {
  readonly spec: PanelSpec;
  /** Tells an open that replaced this panel from the one before. */
  readonly openNumber: number;
}

/**
 * The panels that are open, the oldest first and the topmost last. It does what the host says, and
 * tells the host of everything that becomes of a panel.
 */
export class OpenPanels {
  @observableRef accessor list: readonly OpenPanel[] = [];
  @observableRef accessor hostBounds: OverlayHostBounds | null = null;
  /** Of the document, which gets the host's new size a moment after it was told of that. */
  @observableRef private accessor documentSize = { width: innerWidth, height: innerHeight };
  /** Where panels have a page of their own. */
  relay: Pick<KeyRelay, "expectClose" | "expectOutcome" | "noteOutcome"> | null = null;
  private lastOpenNumber = 0;
  /** What contents do when the user would close their panel, by its id. */
  private readonly guards = new Map<string, () => void>();

  constructor(readonly host: OverlayHostBridge) {}

  /** A collapsed host has no room for panels that fill the window. */
  @computed get hasRoom(): boolean {
    const view = this.hostBounds?.view;
    return view !== undefined && view.width > 0 && view.height > 0;
  }

  /**
   * Whether this panel can be drawn. Most need the whole window: a dialog that begins in the corner of a toast would
   * scroll to its first field there, and stay like that.
   */
  hasRoomFor(spec: PanelSpec): boolean {
    if (!this.hostBounds || (spec.kind === "popover" && spec.hostBounds)) return this.hasRoom;
    return this.hasRoom && this.isFull(this.hostBounds.view) && this.fillsWindow;
  }

  /** Where a press in the document is one at the same place in the window. */
  get fillsWindow(): boolean {
    return this.isFull(this.documentSize);
  }

  /** The panel that Escape closes. */
  get top(): PanelSpec | undefined {
    // The grab strip of the divider comes back at once and would keep every dialog open.
    const isClosable = ({ spec }: OpenPanel) =>
      spec.contentKey !== PanelContentKey.SplitResizeHandle;
    return this.list.findLast(isClosable)?.spec;
  }

  /** Follows the host until the disposer is called. */
  connect(): Disposer {
    const { host } = this;
    const disposers = new Disposers();
    disposers.add(
      host.onOpenPanel((spec) => this.open(spec)),
      host.onClosePanel(({ panelId, reason }) => this.remove(panelId, reason)),
      host.onUpdatePanel((patch) => this.update(patch)),
      host.onCloseAll(({ reason }) => this.closeAll(reason)),
      host.onHostBounds?.((bounds) => this.setHostBounds(bounds)) ?? null,
    );
    const onResize = () => this.setDocumentSize();
    window.addEventListener("resize", onResize);
    disposers.add(() => window.removeEventListener("resize", onResize));
    host.emit({ type: "overlay:ready" });
    return () => disposers.dispose();
  }

  emit(event: OverlayEvent) {
    this.host.emit(event);
  }

  /** What is typed after a choice may be for whatever that opens, and waits until the client has acted. */
  tellAction(panelId: string, action: PanelAction, value?: unknown) {
    const isChoice = this.relay !== null && isChoosing(window.event);
    this.emit({ type: "panel:action", panelId, action, value, ...(isChoice && { isChoice }) });
    if (isChoice) this.relay?.expectOutcome();
  }

  /** Of a press here that was meant for what lies below. Its opener's page goes by the place. */
  tellPress({ clientX, clientY }: { clientX: number; clientY: number }) {
    const { x, y } = this.hostBounds?.view ?? { x: 0, y: 0 };
    this.emit({ type: "panel:press", x: x + clientX, y: y + clientY });
  }

  /** On the desktop a press that closes a menu reaches nothing else, and yet says where the user goes on. */
  tellPressBeside({ detail }: CustomEvent<{ originalEvent: PointerEvent }>) {
    if (!this.host.inline) this.tellPress(detail.originalEvent);
  }

  /** Closes a panel from inside; one that is locked only its opener can close. */
  dismiss(panelId: string, reason: PanelCloseReason) {
    const spec = this.find(panelId);
    if (!spec || (spec.kind === "modal" && spec.locked)) return;
    const ask = this.guards.get(panelId);
    if (ask) ask();
    else this.remove(panelId, reason);
  }

  /** Until the disposer is called, the content is asked in place of closing the panel from inside. */
  guard(panelId: string, ask: () => void): Disposer {
    this.guards.set(panelId, ask);
    return () => this.guards.delete(panelId);
  }

  /** Takes away a panel that can't be drawn, also when it is locked: nobody could see or close it. */
  fail(panelId: string, error: unknown, componentStack?: string | null) {
    console.error("[overlay] panel render failed", panelId, error, componentStack);
    const spec = this.find(panelId);
    if (!spec) return;
    this.remove(panelId, "dismiss");
    const remedy = error instanceof MissingCodeError ? error.remedy : null;
    // Whoever can't be shown a toast can't be told in one.
    if (spec.contentKey !== PanelContentKey.ToastHost) this.emit({ type: "panel:failed", remedy });
  }

  private open(spec: PanelSpec) {
    // The one before may have gone ahead of the news that its code can't come.
    if (!this.find(spec.id)) renewPanelContent(spec.contentKey);
    if (spec.kind !== "tooltip" && !getPanelContent(spec.contentKey)) {
      console.warn(`[overlay] ${spec.kind} content key not found:`, spec.contentKey);
      this.remove(spec.id, "dismiss");
      return;
    }
    if (spec.kind !== "tooltip") this.closeTooltips();
    // In the page itself that begins before this code is there.
    if (!this.host.inline && takesText(spec) && !this.find(spec.id))
      typeIntoDialog(() => this.find(spec.id) !== undefined);
    this.lastOpenNumber++;
    const others = this.list.filter((panel) => panel.spec.id !== spec.id);
    this.setList([...others, { spec, openNumber: this.lastOpenNumber }]);
    if (spec.kind !== "tooltip") this.relay?.noteOutcome();
    if (spec.kind === "tooltip") {
      queueMicrotask(() => this.emit({ type: "panel:opened", panelId: spec.id }));
    }
  }

  private update(patch: PanelPatch) {
    const merge = (panel: OpenPanel): OpenPanel => {
      const { id, kind } = panel.spec;
      if (id !== patch.id || kind !== patch.kind) return panel;
      return { ...panel, spec: { ...panel.spec, ...patch } as PanelSpec };
    };
    this.setList(this.list.map(merge));
    if (patch.hasActed) this.relay?.noteOutcome();
  }

  /** Emits also for an unknown id: whoever asked for the close waits for the answer. */
  private remove(panelId: string, reason: PanelCloseReason) {
    this.setList(this.list.filter(({ spec }) => spec.id !== panelId));
    this.relay?.noteOutcome();
    this.emit({ type: "panel:close", panelId, reason });
  }

  private closeAll(reason: PanelCloseReason) {
    const closed = this.list;
    this.setList([]);
    for (const { spec } of closed) this.emit({ type: "panel:close", panelId: spec.id, reason });
  }

  private closeTooltips() {
    for (const { spec } of this.list) {
      if (spec.kind === "tooltip") this.remove(spec.id, "dismiss");
    }
  }

  /** Events follow the change, so that the host finds the page as they say. */
  @action private setList(list: readonly OpenPanel[]) {
    this.list = list;
  }

  @action private setHostBounds(bounds: OverlayHostBounds) {
    this.hostBounds = bounds;
  }

  @action private setDocumentSize() {
    this.documentSize = { width: innerWidth, height: innerHeight };
  }

  private isFull({ width, height }: typeof this.documentSize): boolean {
    const { window } = this.hostBounds ?? {};
    // On a scaled display they may differ by a pixel.
    return window !== undefined && width >= window.width - 1 && height >= window.height - 1;
  }

  private find(panelId: string): PanelSpec | undefined {
    return this.list.find(({ spec }) => spec.id === panelId)?.spec;
  }
}

/** Letters are told of too, as are rows below the pointer. */
function isChoosing(event: Event | undefined): boolean {
  return (
    event?.type === "click" ||
    event?.type === "submit" ||
    (event instanceof KeyboardEvent && event.key === "Enter")
  );
}
