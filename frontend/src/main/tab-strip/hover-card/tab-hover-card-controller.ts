import { reaction } from "mobx";
import type { OverlayClient } from "#shared/runtime/ground/overlay/overlay-client.ts";
import { makePanelId } from "#shared/runtime/ground/overlay/panel-id.ts";
import { Timer } from "#shared/runtime/ground/stores/timer.ts";
import { type OverlayEvent, PanelContentKey } from "#shared/types/overlay.ts";
import type {
  TabHoverCardAction,
  TabHoverCardItem,
  TabHoverCardRun,
} from "#shared/types/tab-hover-card.ts";

const showDelayMs = 200;
/** Time for the pointer to cross the gap to the card, or to the next chip. */
const hideDelayMs = 180;
const gapBelowChip = 6;
const panelHeight = 240;

/** Decides when the one card of a strip opens, moves to another chip and closes. */
export class TabHoverCardController {
  private panelId: string | null = null;
  private hasActions = false;
  /** It waits either to show or to hide. */
  private readonly timer = new Timer();
  private stopFollowing: (() => void) | undefined;
  /** The chip of a right click, until the pointer has left it. */
  private suppressed: { chip: Element; listening: AbortController } | null = null;

  constructor(
    private readonly client: OverlayClient | null,
    private readonly onRun: (run: TabHoverCardRun) => void,
  ) {}

  /** Answers what ends it. */
  start(): () => void {
    const listening = new AbortController();
    const { signal } = listening;
    // On the desktop a press on the card takes the focus from this page.
    window.addEventListener("blur", () => this.hasActions || this.close(), { signal });
    document.addEventListener("visibilitychange", () => document.hidden && this.close(), {
      signal,
    });
    const stopEvents = this.client?.onEvent((event) => this.onEvent(event));
    return () => {
      listening.abort();
      stopEvents?.();
      this.release();
      this.close();
    };
  }

  /** The card follows what `read` answers: a picture comes later than the pointer. */
  show(chip: Element, read: () => TabHoverCardItem) {
    this.timer.stop();
    if (chip === this.suppressed?.chip) return;
    if (this.panelId) return this.follow(chip, read);
    this.timer.start(showDelayMs, () => {
      const { client } = this;
      if (client?.canOpenTooltip("pointer", client.captureTooltipIntent(), chip)) {
        this.follow(chip, read);
      }
    });
  }

  hide() {
    this.timer.stop();
    this.client?.releaseTooltipPointerBlock();
    if (this.panelId) this.timer.start(hideDelayMs, () => this.close());
  }

  close() {
    const { panelId } = this;
    this.timer.stop();
    this.stopFollowing?.();
    this.panelId = null;
    this.hasActions = false;
    if (panelId) void this.client?.closePanel(panelId);
  }

  /** Goes by the pointer's place: under a menu the chip is left and entered, though nothing moves. */
  suppressOver(chip: Element) {
    this.close();
    this.release();
    const listening = new AbortController();
    this.suppressed = { chip, listening };
    const { left, right, top, bottom } = chip.getBoundingClientRect();
    const onMove = ({ clientX: x, clientY: y }: PointerEvent) => {
      if (x < left || x > right || y < top || y > bottom) this.release();
    };
    window.addEventListener("pointermove", onMove, { signal: listening.signal, capture: true });
  }

  private release() {
    this.suppressed?.listening.abort();
    this.suppressed = null;
  }

  private follow(chip: Element, read: () => TabHoverCardItem) {
    this.stopFollowing?.();
    // Whoever changes a panel reads the list that this changes, so only `read` may be followed.
    this.stopFollowing = reaction(read, (item) => this.present(chip, item), {
      fireImmediately: true,
    });
  }

  private present(chip: Element, item: TabHoverCardItem) {
    if (!this.client || !chip.isConnected) return;
    const { left, width, bottom } = chip.getBoundingClientRect();
    const { tabId, pinId, canPin, canClose } = item;
    const hasActions = Boolean(tabId || pinId) && (canPin !== false || canClose !== false);
    this.hasActions = hasActions;
    const place = { targetCenterX: left + width / 2, windowWidth: innerWidth };
    const contentProps = { ...item, ...place, hasActions };
    if (this.panelId) {
      return void this.client.updatePanel({ id: this.panelId, kind: "widget", contentProps });
    }
    this.panelId = makePanelId("tab-hover-card");
    void this.client.openPanel({
      id: this.panelId,
      kind: "widget",
      contentKey: PanelContentKey.TabHoverCard,
      contentProps,
      x: 0,
      y: Math.round(bottom + gapBelowChip),
      width: Math.max(1, innerWidth),
      height: panelHeight,
      focusOnOpen: false,
    });
  }

  private onEvent(event: OverlayEvent) {
    if (!("panelId" in event) || event.panelId !== this.panelId) return;
    if (event.type === "panel:close") {
      this.panelId = null;
      this.close();
    }
    if (event.type !== "panel:action") return;
    const action = event.action as TabHoverCardAction;
    if (action.kind === "hover") this.timer.stop();
    if (action.kind === "leave") this.hide();
    if (action.kind !== "run") return;
    this.close();
    this.onRun(action);
  }
}
