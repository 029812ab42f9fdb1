import { observable, runInAction } from "mobx";
import {
  isInteractivePanel,
  type OverlayBridge,
  type OverlayEvent,
  type PanelCloseReason,
  type PanelPatch,
  type PanelSpec,
  takesKeyboard,
} from "../../../types/overlay.ts";
import type {} from "../../../types/overlay-host.ts";
import type { BorrowedKeyboard } from "../shortcuts/borrowed-keyboard.ts";
import { getInlineOverlayBridge } from "./inline-overlay-bridge.ts";
import { TooltipIntentGuard, type TooltipTrigger } from "./tooltip-intent-guard.ts";

type EventListener = (event: OverlayEvent) => void;

/**
 * Opens, changes and closes the panels of this page, wherever they are drawn. It keeps what it has
 * opened, so that panels come back when the page that draws them loads again.
 */
export class OverlayClient implements OverlayBridge {
  /** Where panels have a page of their own. What is chosen in a menu may open one. */
  keyboard: Pick<BorrowedKeyboard, "awaitChoice" | "noteChoice"> | null = null;
  private readonly openSpecs = new Map<string, PanelSpec>();
  private readonly interactiveIds = observable.set<string>();
  private readonly listeners = new Set<EventListener>();
  /** A panel that takes the keyboard once, and leaves the page usable. */
  private comingId: string | null = null;

  constructor(
    private readonly bridge: OverlayBridge,
    private readonly tooltips = new TooltipIntentGuard(),
  ) {
    bridge.onEvent((event) => {
      if (event.type === "panel:close") this.forget(event.panelId);
      if (event.type === "overlay:ready") this.reopenAll();
      for (const listener of [...this.listeners]) listener(event);
      // By then the views have drawn what has changed.
      if (event.type === "panel:action" && event.isChoice)
        setTimeout(() => this.tellActed(event.panelId));
    });
  }

  /** While true, no key is for the page. */
  get hasInteractivePanel(): boolean {
    return this.interactiveIds.size > 0;
  }

  get hasDialog(): boolean {
    return [...this.interactiveIds].some((id) => this.openSpecs.get(id)?.kind === "modal");
  }

  /** Whether what is typed in this page belongs to a panel, which will have the keyboard in a moment. */
  get isTypingForPanel(): boolean {
    const specs = [...this.interactiveIds].map((id) => this.openSpecs.get(id));
    return this.comingId !== null || specs.some((spec) => spec && takesKeyboard(spec));
  }

  /** A popover that has left the keyboard where it was: no key comes there that could close it. */
  get bystander(): PanelSpec | undefined {
    const specs = [...this.openSpecs.values()];
    return specs.find((spec) => {
      return spec.kind === "popover" && !spec.hostBounds && !takesKeyboard(spec);
    });
  }

  /** The page has lost the keyboard, or its user has pressed something in it. */
  noteKeyboardSettled() {
    this.comingId = null;
  }

  openPanel(spec: PanelSpec): Promise<void> {
    // A panel that is opened again lies on top, also after a replay.
    this.openSpecs.delete(spec.id);
    this.openSpecs.set(spec.id, spec);
    if (isInteractivePanel(spec) && !this.interactiveIds.has(spec.id)) {
      runInAction(() => this.interactiveIds.add(spec.id));
      this.tooltips.noteInteractivePanelOpened();
    }
    if (takesKeyboard(spec) && !isInteractivePanel(spec)) this.comingId = spec.id;
    return this.bridge.openPanel(spec);
  }

  updatePanel(patch: PanelPatch): Promise<void> {
    const spec = this.openSpecs.get(patch.id);
    if (spec?.kind === patch.kind) this.openSpecs.set(patch.id, { ...spec, ...patch } as PanelSpec);
    return this.bridge.updatePanel(patch);
  }

  closePanel(panelId: string, reason: PanelCloseReason = "request"): Promise<void> {
    this.forget(panelId);
    return this.bridge.closePanel(panelId, reason);
  }

  closeAll(reason: PanelCloseReason = "request"): Promise<void> {
    for (const panelId of [...this.openSpecs.keys()]) this.forget(panelId);
    return this.bridge.closeAll(reason);
  }

  onEvent(listener: EventListener): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  /** To be taken when the pointer or the focus comes, and shown again to `canOpenTooltip`. */
  captureTooltipIntent(): number {
    return this.tooltips.captureIntent();
  }

  canOpenTooltip(trigger: TooltipTrigger, intent: number, element: Element | null): boolean {
    return this.tooltips.canOpen(trigger, intent, {
      isPageVisible: document.visibilityState === "visible",
      isElementShown: element?.isConnected ?? false,
      isPointerOver: element?.matches(":hover") ?? false,
      isFocusWithin: element?.matches(":focus, :focus-within") ?? false,
      isWindowFocused: document.hasFocus(),
    });
  }

  suppressTooltipOpens() {
    this.tooltips.noteInteractiveTransition();
  }

  releaseTooltipPointerBlock() {
    this.tooltips.releasePointerBlock();
  }

  private tellActed(id: string) {
    const spec = this.openSpecs.get(id);
    if (spec) void this.bridge.updatePanel({ id, kind: spec.kind, hasActed: true });
  }

  private forget(panelId: string) {
    this.openSpecs.delete(panelId);
    if (this.comingId === panelId) this.comingId = null;
    const wasInteractive = runInAction(() => this.interactiveIds.delete(panelId));
    if (wasInteractive) this.tooltips.noteInteractivePanelClosed();
  }

  private reopenAll() {
    for (const spec of [...this.openSpecs.values()]) void this.bridge.openPanel(spec);
  }
}

let client: { bridge: OverlayBridge; value: OverlayClient } | null = null;

/** Null in a page that only draws panels: it opens none. */
export function getOverlayClient(): OverlayClient | null {
  const bridge = window.tovane?.overlay;
  if (!bridge && window.host && !window.host.inline) return null;

  const current = bridge ?? getInlineOverlayBridge().shell;
  if (client?.bridge !== current) {
    const tooltips = new TooltipIntentGuard();
    watchWindow(tooltips);
    client = { bridge: current, value: new OverlayClient(current, tooltips) };
  }
  return client.value;
}

/** While true, no key is for the page, wherever its panels are drawn. */
export function hasInteractivePanel(): boolean {
  return getOverlayClient()?.hasInteractivePanel ?? false;
}

/** Whether one is open, wherever it is drawn. */
export function hasDialog(): boolean {
  if (!globalThis.document) return false;
  const isInPage = document.querySelector("[role=dialog][data-tab-ring]") !== null;
  return isInPage || (getOverlayClient()?.hasDialog ?? false);
}

/** Has the panels' code loaded before any is opened. */
export function preparePanels() {
  const { overlay } = window.tovane ?? {};
  if (overlay) overlay.prepare?.();
  else getInlineOverlayBridge().prepareHost();
}

function watchWindow(tooltips: TooltipIntentGuard) {
  window.addEventListener("blur", () => tooltips.noteWindowBlurred());
  window.addEventListener("focus", () => tooltips.noteWindowVisible());
  document.addEventListener("visibilitychange", () =>
    document.visibilityState === "hidden"
      ? tooltips.noteWindowHidden()
      : tooltips.noteWindowVisible(),
  );
}
