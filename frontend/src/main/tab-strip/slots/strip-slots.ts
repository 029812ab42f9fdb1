import { action, compareShallow, observableRef, reaction } from "mobx";
import { slideMs } from "../../../components/tokens/motion.ts";

/** "settled" has appeared without an animation, "stable" is at rest after one. */
export type StripSlotState = "stable" | "entering" | "exiting" | "settled";

export interface StripSlot<Tab> {
  id: string;
  tab: Tab;
  state: StripSlotState;
}

/** The tabs that come or go without an animation. */
interface Skips {
  skipsEntry(id: string): boolean;
  skipsExit(id: string): boolean;
}

/** The slots for the next tabs. One whose tab has gone keeps its place, to shrink there. */
export function computeStripSlots<Tab extends { id: string }>(
  slots: readonly StripSlot<Tab>[],
  tabs: readonly Tab[],
  { skipsEntry, skipsExit }: Skips,
): StripSlot<Tab>[] {
  const nextIds = new Set(tabs.map(({ id }) => id));
  const previous = slots.filter(({ state }) => state !== "exiting");
  const isSwap = previous.length === tabs.length && previous.some(({ id }) => !nextIds.has(id));
  if (slots.length === 0 || isSwap) {
    return tabs.map((tab) => ({ id: tab.id, tab, state: "settled" }));
  }

  const states = new Map(slots.map(({ id, state }) => [id, state]));
  const next = tabs.map((tab): StripSlot<Tab> => {
    const state = states.get(tab.id) ?? (skipsEntry(tab.id) ? "settled" : "entering");
    return { id: tab.id, tab, state: state === "exiting" ? "entering" : state };
  });
  for (const [index, slot] of slots.entries()) {
    const isLeaving = !nextIds.has(slot.id) && (slot.state === "exiting" || !skipsExit(slot.id));
    if (isLeaving) next.splice(index, 0, { ...slot, state: "exiting" });
  }
  return next;
}

interface SlotSource<Tab> {
  readonly tabs: readonly Tab[];
  readonly tabIdsToSkipEntryAnimation: Set<string>;
  isTabRepresentedByPin(tab: Tab): boolean;
}

/** Follows the tabs that no pin stands for, and sees each slot through its coming and going. */
export class StripSlots<Tab extends { id: string }> {
  @observableRef accessor slots: readonly StripSlot<Tab>[] = [];

  private readonly exitTimers = new Map<string, ReturnType<typeof setTimeout>>();
  private entryFrame = 0;

  constructor(private readonly source: SlotSource<Tab>) {
    this.slots = this.slotsFor(this.unpinnedTabs());
  }

  /** Of the slots that stay. */
  get count(): number {
    return this.slots.filter(({ state }) => state !== "exiting").length;
  }

  /** Answers what ends it. */
  start(): () => void {
    const stop = reaction(
      () => this.unpinnedTabs(),
      (tabs) => this.follow(tabs),
      { equals: compareShallow, fireImmediately: true },
    );
    return () => {
      stop();
      cancelAnimationFrame(this.entryFrame);
      for (const timer of this.exitTimers.values()) clearTimeout(timer);
      this.exitTimers.clear();
    };
  }

  private unpinnedTabs(): Tab[] {
    return this.source.tabs.filter((tab) => !this.source.isTabRepresentedByPin(tab));
  }

  private slotsFor(tabs: readonly Tab[]) {
    const { source } = this;
    return computeStripSlots(this.slots, tabs, {
      skipsEntry: (id) => source.tabIdsToSkipEntryAnimation.has(id),
      // It is still open, so it has moved to the pins.
      skipsExit: (id) => source.tabs.some((tab) => tab.id === id),
    });
  }

  private follow(tabs: readonly Tab[]) {
    this.slots = this.slotsFor(tabs);
    for (const { id, state } of this.slots) {
      if (state === "settled") this.source.tabIdsToSkipEntryAnimation.delete(id);
      if (state === "exiting") this.dropLater(id);
      if (state === "entering") this.restSoon(id);
    }
  }

  /** By the clock: a transition that never runs, as in a hidden window, never tells of its end. */
  private dropLater(id: string) {
    if (this.exitTimers.has(id)) return;
    const drop = action(() => {
      this.exitTimers.delete(id);
      this.slots = this.slots.filter((slot) => slot.id !== id || slot.state !== "exiting");
    });
    this.exitTimers.set(id, setTimeout(drop, slideMs));
  }

  private restSoon(id: string) {
    clearTimeout(this.exitTimers.get(id));
    this.exitTimers.delete(id);
    cancelAnimationFrame(this.entryFrame);
    this.entryFrame = requestAnimationFrame(() => {
      this.entryFrame = requestAnimationFrame(() => this.rest());
    });
  }

  @action private rest() {
    this.slots = this.slots.map((slot) =>
      slot.state === "entering" ? { ...slot, state: "stable" } : slot,
    );
  }
}
