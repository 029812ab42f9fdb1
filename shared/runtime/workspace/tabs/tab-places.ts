import { action } from "mobx";
import { moved } from "../../../moved.ts";
import type { OpenTab } from "./open-tab.ts";
import type { TabPins } from "./pins/tab-pins.ts";
import type { TabSelection } from "./tab-selection.ts";

/** Puts the tabs of a list in order. Pinned ones are drawn with their pins, wherever they are in the list. */
export class TabPlaces {
  private readonly linkOpeners = new WeakMap<OpenTab, OpenTab>();

  constructor(
    private readonly list: { tabs: readonly OpenTab[] },
    private readonly pins: TabPins,
    private readonly selection: TabSelection,
  ) {}

  /** Puts a tab at a place of the list, or at its end; one that is in the list moves there. */
  @action place(tab: OpenTab, index = this.list.tabs.length) {
    this.list.tabs = this.list.tabs.filter((other) => other !== tab).toSpliced(index, 0, tab);
  }

  /** Gives a tab that place in the strip as it is drawn, or the nearest one behind the pins. */
  placeVisually(tab: OpenTab, position: number) {
    const isOther = (other: OpenTab) => other !== tab;
    const behind = this.pins.order.filter(isOther).slice(position);
    const next = behind.find((other) => !this.pins.pinOf(other));
    this.place(tab, next && this.list.tabs.filter(isOther).indexOf(next));
  }

  /** Puts a tab behind the one whose link it shows, and behind all that has been opened from there before. */
  placeBehindOpener(tab: OpenTab, openerId: string) {
    const opener = this.list.tabs.find(({ id }) => id === openerId);
    if (!opener || opener === tab) return;
    this.linkOpeners.set(tab, opener);
    const others = this.pins.order.filter((other) => other !== tab);
    const family = new Set([opener]);
    const isBefore = (other: OpenTab) => {
      const parent = this.linkOpeners.get(other);
      if (parent && family.has(parent)) family.add(other);
      return family.has(other) || this.pins.pinOf(other) !== undefined;
    };
    const start = others.indexOf(opener);
    const length = others.slice(start).findIndex((other) => !isBefore(other));
    this.placeVisually(tab, length < 0 ? others.length : start + length);
  }

  @action move(from: number, to: number) {
    this.list.tabs = moved(this.list.tabs, from, to);
  }

  /** By places in the strip as it is drawn. No tab crosses the border between the pins and the others. */
  moveVisually(from: number, to: number) {
    const [tab, target] = [this.pins.order[from], this.pins.order[to]];
    if (!tab || !target) return;
    if (this.pins.pinOf(tab) || this.pins.pinOf(target)) this.pins.movePinOf(tab, target);
    else this.move(this.list.tabs.indexOf(tab), this.list.tabs.indexOf(target));
  }

  /** Moves the selected tabs, as one block, past the tab at that place of the list. */
  @action moveSelected(targetIndex: number) {
    const { tabs } = this.list;
    const isMoved = (tab: OpenTab) => this.selection.tabIds.has(tab.id) && !this.pins.pinOf(tab);
    const target = tabs[targetIndex];
    if (!this.selection.isMultiple || (target && isMoved(target))) return;
    const others = tabs.filter((tab) => !isMoved(tab));
    const movesRight = tabs.findIndex(isMoved) < targetIndex;
    const index = target ? others.indexOf(target) + Number(movesRight) : others.length;
    this.list.tabs = others.toSpliced(index, 0, ...tabs.filter(isMoved));
  }
}
