/*
 * Checks how slots follow a list of tabs: first single steps of the pure function, then a whole
 * `StripSlots` on a fake clock. Both write slots as text, a letter for the tab's id and a sign for
 * the state, so "a= b-" is a settled slot and one that is leaving.
 */
import { observable, runInAction } from "mobx";
import { afterEach, expect, test, vi } from "vitest";
import {
  computeStripSlots,
  type StripSlot,
  type StripSlotState,
  StripSlots,
} from "./strip-slots.ts";

type Tab = { id: string };

const signs = { stable: "", entering: "+", exiting: "-", settled: "=" };
const tabsOf = (ids: string): Tab[] => [...ids].map((id) => ({ id }));
const write = (slots: readonly StripSlot<Tab>[]) =>
  slots.map(({ id, state }) => id + signs[state]).join(" ");
const read = (text: string): StripSlot<Tab>[] =>
  (text.match(/\S+/g) ?? []).map(([id = "", sign = ""]) => {
    // A bare letter leaves the sign empty, which finds "stable".
    const state = Object.entries(signs).find((entry) => entry[1] === sign)?.[0] as StripSlotState;
    return { id, tab: { id }, state };
  });

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test.each([
  ["the first tabs", "", "ab", "a= b="],
  ["a new tab", "a b", "acb", "a c+ b"],
  ["closed tabs", "a b c d", "bd", "a- b c- d"],
  ["a tab closed beside one that still shrinks", "a- b c d", "bd", "a- b c- d"],
  ["a tab closed while it enters", "a b+", "a", "a b-"],
  ["a tab that comes back", "a b-", "ab", "a b+"],
  ["other tabs of the same number", "a b- c", "de", "d= e="],
  ["another order", "a b", "ba", "b a"],
  ["a tab that is pinned", "a p", "a", "a"],
  ["a tab that is unpinned", "a", "ap", "a p="],
])("makes slots for %s", (_, slots, tabs, next) => {
  const isPin = (id: string) => id === "p";
  const skips = { skipsEntry: isPin, skipsExit: isPin };
  expect(write(computeStripSlots(read(slots), tabsOf(tabs), skips))).toBe(next);
});

test("brings every slot to rest, and gives a tab that is closed again its full time", () => {
  vi.useFakeTimers();
  // Frames run on the fake clock too. A slot rests after two nested ones, 32 ms here, so the 40 ms
  // below are enough.
  vi.stubGlobal("requestAnimationFrame", (run: () => void) => setTimeout(run, 16));
  vi.stubGlobal("cancelAnimationFrame", clearTimeout);
  const tabs = observable.box(tabsOf("ab"));
  const strip = new StripSlots({
    // A getter, so that the reaction reads the box and hears of each new list.
    get tabs() {
      return tabs.get();
    },
    tabIdsToSkipEntryAnimation: new Set(),
    isTabRepresentedByPin: () => false,
  });
  const stop = strip.start();
  const after = (ids: string, ms: number) => {
    runInAction(() => tabs.set(tabsOf(ids)));
    vi.advanceTimersByTime(ms);
    return write(strip.slots);
  };

  expect(after("a", 100)).toBe("a= b-");
  expect(after("ab", 40)).toBe("a= b");
  // 290 ms after the first closing: had its timer survived the tab's return, the slot would be
  // gone by now.
  expect(after("a", 150)).toBe("a= b-");
  expect(after("a", 50)).toBe("a=");
  stop();
});
