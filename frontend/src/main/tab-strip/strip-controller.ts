/*
 * Turns pointer events on chips into calls to the hover card, the drag, the menu and the store.
 * Entering a chip offers the card, pressing it closes the card and readies a drag, and a right
 * click silences the card before the menu opens. What the user picks on the card comes back as a
 * run and ends in the store or in a menu action. `attach` takes the bar's element, and `start` has
 * to run for the card to hear its events and for a drag to end when the numbers of tabs or pins
 * change.
 */
import { t } from "@lingui/core/macro";
import { autorun, reaction } from "mobx";
import type { MouseEvent, PointerEvent } from "react";
import type { OverlayClient } from "#shared/runtime/ground/overlay/overlay-client.ts";
import { Disposers } from "#shared/runtime/ground/stores/disposers.ts";
import type { OpenTab } from "#shared/runtime/workspace/tabs/open-tab.ts";
import type { PinnedItem } from "#shared/runtime/workspace/tabs/pins/pinned-item.ts";
import { runTabContextMenuAction } from "#shared/runtime/workspace/tabs/tab-context-menu.ts";
import type { TabsStore } from "#shared/runtime/workspace/tabs/tabs-store.ts";
import type { TabHoverCardItem, TabHoverCardRun } from "#shared/types/tab-hover-card.ts";
import { menuPointOf } from "../../components/menu/native-menu.ts";
import { RowDrag } from "../../components/row-drag/row-drag.ts";
import { runtime } from "../../runtime.ts";
import { modifierHoldState } from "../keyboard/modifier-hold-state.ts";
import type { DraggedItems } from "./drag/dragged-items.ts";
import { DropGap } from "./drag/drop-gap.ts";
import { TearOff } from "./drag/tear-off.ts";
import { formatMemory } from "./hover-card/format-memory.ts";
import { TabHoverCardController } from "./hover-card/tab-hover-card-controller.ts";
import { StripMenu } from "./strip-menu.ts";
import { slotGap } from "./strip-metrics.ts";

type ChipPointer = PointerEvent<HTMLElement>;

/** What the pointer does on the chips of one strip. All of them share its card, its menu and its drag. */
export class StripController {
  readonly hoverCard: TabHoverCardController;
  readonly drag: RowDrag<DraggedItems> = new RowDrag({
    idsOf: (items) => ("pin" in items ? [items.pin.id] : items.tabs.map(({ id }) => id)),
    gap: slotGap,
    activationDistance: 8,
    // Reads `tearOff` when called, as the constructor sets it only after this field. Where it is
    // null the answer is false.
    takeOver: (items, event) => this.tearOff?.takeOver(this.drag, items, event) ?? false,
  });
  /** Null where tabs can't leave their window. */
  readonly tearOff: TearOff | null;
  readonly dropGap: DropGap;
  private readonly menu: StripMenu;
  private bar: HTMLElement | null = null;

  constructor(
    readonly store: TabsStore,
    client: OverlayClient | null,
  ) {
    this.hoverCard = new TabHoverCardController(client, (run) => this.runCardAction(run));
    this.menu = new StripMenu(client);
    const bridge = window.tovane?.tabs;
    this.tearOff = bridge ? new TearOff(bridge, store) : null;
    // The bar is attached after construction, so the list is looked up at each call.
    this.dropGap = new DropGap(
      store,
      () => this.bar?.querySelector("[data-sort-list=tabs]") ?? null,
    );
  }

  /** The reference of the bar. */
  readonly attach = (bar: HTMLElement | null) => {
    // React runs the returned disposer as the reference's cleanup, so the autorun ends with the
    // element.
    this.bar = bar;
    // The numbers are always there, and the styles show them: no view is drawn again for a held key.
    return autorun(() => bar?.toggleAttribute("data-shows-numbers", modifierHoldState.cmdHeld));
  };

  /** Answers what ends it. */
  start(): () => void {
    const disposers = new Disposers();
    disposers.add(
      this.hoverCard.start(),
      reaction(
        () => this.store.activeTabId,
        () => this.hoverCard.close(),
      ),
      // The places that it has measured are no longer true.
      reaction(
        () => [this.store.tabCount, this.store.pinnedItems.length],
        () => {
          this.drag.abort();
          this.dropGap.close();
        },
      ),
      () => this.drag.abort(),
      () => this.menu.close(),
      window.tovane?.tabs && this.dropGap.start(window.tovane.tabs),
    );
    return () => disposers.dispose();
  }

  titleOfPin(pin: PinnedItem): string {
    // An empty title counts as none, so the pin's own title steps in.
    return this.store.getStoreForPin(pin)?.displayTitle || pin.title;
  }

  enterTab(tab: OpenTab, event: ChipPointer) {
    const { snapshots } = runtime.tabs;
    // Polls only while no number is known. The number and the picture may come after the card has
    // opened, which follows what `cardOfTab` reads.
    if (tab.type === "browser" && !memoryOf(tab)) window.tovane?.browser?.requestMemoryPoll?.();
    const isBlank = tab.type === "new" || (tab.type === "browser" && tab.isEmptyPage);
    if (!isBlank) void snapshots.capture(runtime.tabs.snapshotKeyForTab(tab));
    if (!runtime.singleTab) this.offerCard(event, () => this.cardOfTab(tab));
  }

  enterPin(pin: PinnedItem, event: ChipPointer) {
    this.offerCard(event, () => this.cardOfPin(pin));
  }

  pressTab(tab: OpenTab, event: ChipPointer) {
    const { store } = this;
    // Also stops a card that still waits to open, which would otherwise appear during the press.
    this.hoverCard.close();
    if (runtime.singleTab) return;
    // Looked up at the drop, in the store's full list. That holds tabs shown as pins too: with p,
    // a, b and p pinned, a is the first chip but has index 1.
    const indexOf = (id: string) => store.tabs.findIndex((other) => other.id === id);
    // Selected tabs that a pin stands for have no slot in this row, so they stay out of the drag.
    const tabs = store.dragGroupFor(tab.id).filter((one) => !store.isTabRepresentedByPin(one));
    this.drag.press(event, { tabs }, (targetId) => {
      if (tabs.length > 1) store.reorderSelectedTabs(indexOf(targetId));
      else store.reorderTabs(indexOf(tab.id), indexOf(targetId));
    });
  }

  pressPin(pin: PinnedItem, event: ChipPointer) {
    const { store } = this;
    this.hoverCard.close();
    const indexOf = (id: string) => store.pinnedItems.findIndex((other) => other.id === id);
    this.drag.press(event, { pin }, (targetId) =>
      store.reorderPins(indexOf(pin.id), indexOf(targetId)),
    );
  }

  openTabMenu(tab: OpenTab, event: MouseEvent<HTMLElement>) {
    void this.menu.openForTab(tab, this.store, this.takeRightClick(event));
  }

  openPinMenu(pin: PinnedItem, event: MouseEvent<HTMLElement>) {
    const items = [{ type: "item", id: "unpin", label: t`Unpin` } as const];
    this.menu.open(items, this.takeRightClick(event), () => this.store.unpinItem(pin.id));
  }

  /**
   * Must run while the event is being handled, as `currentTarget` is null afterwards. Both callers
   * evaluate it as an argument, so the card is closed before the menu opens.
   */
  private takeRightClick(event: MouseEvent<HTMLElement>) {
    event.preventDefault();
    event.stopPropagation();
    this.hoverCard.suppressOver(event.currentTarget);
    return menuPointOf(event.nativeEvent);
  }

  private offerCard(event: ChipPointer, read: () => TabHoverCardItem) {
    // A held button means a press or a drag under way, and a touch has no hovering pointer to
    // leave the chip again.
    const isResting = event.buttons === 0 && event.pointerType !== "touch" && !this.drag.lifted;
    if (isResting) this.hoverCard.show(event.currentTarget, read);
  }

  /**
   * Runs inside the card's reaction, so an observable read here updates the open card when it
   * changes.
   */
  private cardOfTab(tab: OpenTab): TabHoverCardItem {
    const { store } = this;
    return {
      title: tab.displayTitle,
      subtitle: tab.tabSubtitle || undefined,
      meta: memoryOf(tab),
      snapshotUri: runtime.tabs.snapshots.get(runtime.tabs.snapshotKeyForTab(tab))?.uri,
      tabId: tab.id,
      isPinned: store.isTabPinned(tab.id),
      canPin: store.canPinTab(tab.id),
      canClose: store.canCloseTab(tab.id),
    };
  }

  /**
   * Without an open tab `tabId` is undefined and closing is off, which leaves `pinId` for the
   * card's action.
   */
  private cardOfPin(pin: PinnedItem): TabHoverCardItem {
    const tab = this.store.findOpenTabForPin(pin);
    return {
      title: this.titleOfPin(pin),
      tabId: tab?.id,
      pinId: pin.id,
      isPinned: true,
      canPin: true,
      canClose: tab !== undefined && this.store.canCloseTab(tab.id),
    };
  }

  /**
   * `tabId` wins where both ids are set. A pin with an open tab thus takes the menu's way, and one
   * without can only be unpinned.
   */
  private runCardAction({ action, tabId, pinId }: TabHoverCardRun) {
    // The card is about one tab, the menu about all selected ones.
    if (tabId && action === "close") this.store.closeTab(tabId);
    else if (tabId) void runTabContextMenuAction(runtime, tabId, action);
    else if (pinId && action === "toggle-pin") this.store.unpinItem(pinId);
  }
}

function memoryOf(tab: OpenTab): string | undefined {
  const pageId = tab.type === "browser" && tab.browserTabId;
  // Only undefined means unknown: 0 still gives a text, "0 KB memory", and so asks for no further
  // poll.
  const memoryKB = pageId ? runtime.browser.viewTabs.get(pageId)?.memoryKB : undefined;
  return memoryKB === undefined ? undefined : formatMemory(memoryKB);
}
