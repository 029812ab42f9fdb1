/*
 * Runs a menu that is drawn in an overlay panel outside the component. Entries go to the panel
 * without their callbacks; the panel answers with events that carry an id, and the callback is
 * then looked up in the entries as they are at that moment. The state of the open menu, at most
 * one per controller, sits in one record that is set on opening and dropped on closing. The hook
 * ties a controller to a component and refreshes it after each render.
 */
import { compareStructural } from "mobx";
import { useEffect, useLayoutEffect, useState } from "react";
import type { OverlayClient } from "#shared/runtime/ground/overlay/overlay-client.ts";
import { makePanelId } from "#shared/runtime/ground/overlay/panel-id.ts";
import { Disposers } from "#shared/runtime/ground/stores/disposers.ts";
import type { MenuEntry } from "#shared/types/menu.ts";
import { type OverlayEvent, type PanelAlign, PanelContentKey } from "#shared/types/overlay.ts";
import { DismissGuard } from "../overlay/dismiss-guard.ts";
import { followAnchor } from "../overlay/follow-anchor.ts";
import { useOverlayClient } from "../overlay/inside-panel.ts";
import { roundedRect } from "../overlay/rounded-rect.ts";
import { invokeMenuControl, menuEntriesToWire, selectMenuItem } from "./menu-entries.ts";
import type { MenuPoint } from "./native-menu.ts";

export interface MenuOpenOptions {
  trigger?: "click" | "contextmenu";
  /** What the menu hangs from, and goes with when that is scrolled. */
  anchor?: Element;
  /** In place of an anchor. */
  point?: MenuPoint;
  align?: PanelAlign;
  minWidth?: number;
  edgeToEdge?: boolean;
  focusOnOpen?: boolean;
  isByKey?: boolean;
  appearance?: "default" | "picker";
}

/** More than fill a window would only hold the menu back. They follow once it shows. */
const firstEntries = 40;
const restDelayMs = 100;

interface OpenMenu {
  id: string;
  options: MenuOpenOptions;
  /** As they were sent last. */
  items: MenuEntry[];
  /** Some entries are held back until it shows. */
  isCut: boolean;
  /**
   * Ends what lives as long as the panel: the event subscription, the following of the anchor and
   * the timer for held-back entries.
   */
  disposers: Disposers;
}

/** The menu of one component: opens it above everything, keeps it up to date and runs the choice. */
export class OverlayMenu {
  client: OverlayClient | null = null;
  /**
   * Called on opening, on updates and again for each choice, so an entry has to keep its id
   * between calls for its callback to be found.
   */
  readEntries: () => readonly MenuEntry[] = () => [];
  onOpenChange: (open: boolean) => void = () => {};
  readonly dismissals = new DismissGuard();
  private current: OpenMenu | null = null;

  get wasJustDismissed(): boolean {
    return this.dismissals.wasJustDismissed;
  }

  readonly open = (options: MenuOpenOptions) => {
    const { client } = this;
    const entries = this.readEntries();
    const isCut = entries.length > firstEntries;
    const items = menuEntriesToWire(entries.slice(0, firstEntries));
    // Checked before the close below, so a call with nothing to show leaves an open menu as it is.
    if (!client || items.length === 0) return;
    this.close();

    const id = makePanelId("menu");
    const { anchor } = options;
    const disposers = new Disposers();
    disposers.add(
      client.onEvent((event) => this.onEvent(event)),
      anchor &&
        followAnchor(anchor, (rect) => {
          void client.updatePanel({ id, kind: "menu", anchor: rect });
        }),
    );
    // Set before the panel is asked for, since events are matched against this id and would
    // otherwise be ignored.
    this.current = { id, options, items, isCut, disposers };
    this.onOpenChange(true);
    const { trigger, focusOnOpen, align = "start", minWidth, appearance } = options;
    // The key flag is taken out of the point so that the anchor gets coordinates only. A flag
    // given in the options directly wins over it.
    const { isByKey = false, ...point } = options.point ?? { x: 0, y: 0 };
    void client.openPanel({
      id,
      kind: "menu",
      contentKey: PanelContentKey.BrowserMenu,
      contentProps: contentProps(items, options),
      surface: appearance === "picker" ? "bare" : undefined,
      trigger,
      focusOnOpen,
      isByKey: options.isByKey ?? isByKey,
      anchor: anchor ? roundedRect(anchor) : { ...point, width: 0, height: 0 },
      side: "bottom",
      align,
      minWidth,
    });
  };

  readonly close = () => {
    const { current } = this;
    if (!current) return;
    this.forget();
    void this.client?.closePanel(current.id);
  };

  /** Shows changed entries in the open menu. */
  update() {
    const { current } = this;
    // A cut list would differ from the full one and send everything early. Changes made meanwhile
    // aren't lost, as the entries are read afresh when the rest is sent.
    if (!current || current.isCut) return;
    const items = menuEntriesToWire(this.readEntries());
    if (compareStructural(items, current.items)) return;
    current.items = items;
    const { id, options } = current;
    void this.client?.updatePanel({
      id,
      kind: "menu",
      contentProps: contentProps(items, options),
    });
  }

  private onEvent(event: OverlayEvent) {
    // Events of other panels, and late ones of a menu already closed, end here.
    if (!("panelId" in event) || event.panelId !== this.current?.id) return;
    if (event.type === "panel:opened" && this.current.isCut) this.sendRest(this.current);
    if (event.type === "panel:close") {
      // Only a dismissal by the user is noted, not a close for another reason.
      if (event.reason === "dismiss") this.dismissals.noteDismissed();
      this.forget();
    }
    if (event.type !== "panel:action") return;
    const { type, itemId } = event.action;
    this.client?.keyboard?.noteChoice();
    // The copies that were sent have no callbacks, so the choice is run on the entries themselves.
    if (type === "select") selectMenuItem(this.readEntries(), itemId);
    if (type === "invoke") invokeMenuControl(this.readEntries(), itemId);
  }

  /** Once the menu is drawn, which would wait for thousands of entries. */
  private sendRest(current: OpenMenu) {
    const timer = setTimeout(() => {
      // Has to come first, because update returns at once while the list is cut.
      current.isCut = false;
      this.update();
    }, restDelayMs);
    // A menu closed within the delay must not send its rest.
    current.disposers.add(() => clearTimeout(timer));
  }

  private forget() {
    this.current?.disposers.dispose();
    this.current = null;
    // Comes last, so a handler that opens a menu again finds no old one in the way.
    this.onOpenChange(false);
  }
}

function contentProps(items: MenuEntry[], { edgeToEdge, appearance }: MenuOpenOptions) {
  return { items, edgeToEdge, appearance };
}

/** The controller of a component's menu; it follows the entries and closes with the component. */
export function useOverlayMenu(
  readEntries: () => readonly MenuEntry[],
  onOpenChange?: (open: boolean) => void,
): OverlayMenu {
  const client = useOverlayClient();
  // The initializer runs once, so the component keeps the same controller, and with it the open
  // menu, through its renders.
  const [menu] = useState(() => new OverlayMenu());

  // Without a dependency list this runs after every render, so callbacks never see old props. The
  // comparison in update keeps unchanged entries from being sent.
  useLayoutEffect(() => {
    menu.client = client;
    menu.readEntries = readEntries;
    menu.onOpenChange = onOpenChange ?? (() => {});
    menu.update();
  });
  // As an arrow property, close can be handed over as the cleanup without losing its object.
  useEffect(() => menu.close, [menu]);

  return menu;
}
