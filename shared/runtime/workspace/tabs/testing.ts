import { memoryStorage } from "../../testing.ts";
import type { OpenTab } from "./open-tab.ts";
import { PanePins } from "./pins/pane-pins.ts";
import { TabPins } from "./pins/tab-pins.ts";
import { TabPlaces } from "./tab-places.ts";
import { TabSelection } from "./tab-selection.ts";

/** A tab that is only listed. */
export function listedTab(id: string): OpenTab {
  return { id, type: "desktop", title: id, config: { type: "desktop", computerId: id } } as OpenTab;
}

/** The parts of a list with a tab for each letter, the last one active, with no runtime behind them. */
export function makeStrip(letters: string) {
  const list = {
    tabs: [...letters].map(listedTab) as readonly OpenTab[],
    activeTabId: letters.at(-1) ?? null,
    tabIdsToSkipEntryAnimation: new Set<string>(),
    get visualTabOrder() {
      return pins.order;
    },
  };
  const pins = new TabPins(list, new PanePins(memoryStorage(), "work"), listedTab);
  const selection = new TabSelection(list);
  const places = new TabPlaces(list, pins, selection);
  return { list, pins, selection, places, strip: () => pins.order.map(({ id }) => id).join("") };
}
