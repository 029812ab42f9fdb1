/*
 * Carries panel requests from a page's openers to the code that draws them, and events back, all
 * within one document. An open first claims the keyboard, then signals that the drawing code is
 * needed, and is either delivered or kept in `waiting` until a host subscribes. Events take the
 * way back through `emit`, which tells the keyboard before the openers. Panels that are still
 * waiting are closed here, because no host could report their end.
 */
import {
  isInteractivePanel,
  type OverlayBridge,
  type OverlayEvent,
  type PanelCloseReason,
  type PanelRect,
  type PanelSpec,
} from "../../../types/overlay.ts";
import type { OverlayHostBridge } from "../../../types/overlay-host.ts";
import { Listeners } from "../stores/listeners.ts";
import { InlineKeyboard } from "./inline-keyboard.ts";

/** Connects the openers of a page with panels that the same page draws. */
export interface InlineOverlayBridge {
  /** The openers' side. */
  shell: OverlayBridge;
  /** The panels' side. */
  host: OverlayHostBridge;
  keyboard: InlineKeyboard;
  /** Has the panels' code loaded before any is opened. */
  prepareHost(): void;
  /** Called by that, and before every open: the panels' code loads with the first. */
  onNeedHost(listener: () => void): () => void;
  /** What is open, though nothing has drawn it yet. */
  waitingPanels(): readonly PanelSpec[];
  /** Closes the menus and lists that nothing has drawn yet; answers whether there were any. */
  closeWaitingMenus(reason: PanelCloseReason): boolean;
}

/**
 * Takes the payload out of a subscription method: the inner `Parameters` gets the listener, the
 * outer one its argument.
 */
type Incoming<Member extends "onOpenPanel" | "onClosePanel" | "onUpdatePanel" | "onCloseAll"> =
  Parameters<Parameters<OverlayHostBridge[Member]>[0]>[0];

export function createInlineOverlayBridge(): InlineOverlayBridge {
  const opens = new Listeners<PanelSpec>();
  const closes = new Listeners<Incoming<"onClosePanel">>();
  const updates = new Listeners<Incoming<"onUpdatePanel">>();
  const closeAlls = new Listeners<Incoming<"onCloseAll">>();
  const events = new Listeners<OverlayEvent>();
  const needs = new Listeners<void>();
  const keyboard = new InlineKeyboard();
  /** Opened before anything could draw them. */
  const waiting = new Map<string, PanelSpec>();

  const emit = (event: OverlayEvent) => {
    // Comes first so that the keyboard notes where the focus belongs before a listener moves it or
    // opens another panel.
    keyboard.noteEvent(event);
    events.send(event);
  };
  const closeWaiting = (panelId: string, reason: PanelCloseReason) => {
    // `delete` is false for a panel that a host has taken over, so no second close event is made
    // up for that one.
    if (waiting.delete(panelId)) emit({ type: "panel:close", panelId, reason });
  };

  return {
    shell: {
      async openPanel(spec) {
        keyboard.noteOpen(spec);
        needs.send();
        // Checked after `needs.send()`: a host that subscribes during that call gets the panel
        // from `opens.send` alone, not a second time from `waiting`.
        if (opens.size === 0) waiting.set(spec.id, spec);
        opens.send(spec);
      },
      async closePanel(panelId, reason = "request") {
        closeWaiting(panelId, reason);
        closes.send({ panelId, reason });
      },
      async updatePanel(patch) {
        updates.send(patch);
      },
      async closeAll(reason = "request") {
        // Works on a copy of the ids, so a panel that a listener opens in response to a close is
        // not closed by this loop.
        for (const panelId of [...waiting.keys()]) closeWaiting(panelId, reason);
        closeAlls.send({ reason });
      },
      onEvent: events.add,
    },
    host: {
      onOpenPanel(listener) {
        const remove = opens.add(listener);
        // Replays the waiting panels in the order they were opened, then forgets them, so a later
        // subscriber doesn't get them again.
        for (const spec of waiting.values()) listener(spec);
        waiting.clear();
        return remove;
      },
      onClosePanel: closes.add,
      onUpdatePanel: updates.add,
      onCloseAll: closeAlls.add,
      onHostBounds(listener) {
        const report = () => {
          // The panels share the page's window, so both rectangles are the same: a page of 800 by
          // 600 reports 0, 0, 800, 600 twice.
          const viewport: PanelRect = { x: 0, y: 0, width: innerWidth, height: innerHeight };
          listener({ view: viewport, window: viewport });
        };
        report();
        window.addEventListener("resize", report);
        return () => window.removeEventListener("resize", report);
      },
      emit,
      hasKeyboard: () => keyboard.isWithPanels,
      inline: true,
      platform: "web",
    },
    keyboard,
    prepareHost: () => needs.send(),
    onNeedHost(listener) {
      // Makes up for the signal that a panel sent before this listener was there.
      if (waiting.size > 0) listener();
      return needs.add(listener);
    },
    waitingPanels: () => [...waiting.values()],
    closeWaitingMenus(reason) {
      // A waiting panel without an anchor, or one that is not interactive, stays.
      const menus = [...waiting.values()].filter(
        (spec) => "anchor" in spec && isInteractivePanel(spec),
      );
      for (const { id } of menus) closeWaiting(id, reason);
      return menus.length > 0;
    },
  };
}

let inlineBridge: InlineOverlayBridge | null = null;

export function getInlineOverlayBridge(): InlineOverlayBridge {
  // Created on first use, as the keyboard attaches listeners to the document, and then shared, so
  // openers and panels meet in the same queues.
  inlineBridge ??= createInlineOverlayBridge();
  return inlineBridge;
}
