import { runInAction } from "mobx";
import { lastPathSegment } from "../../../last-path-segment.ts";
import type { FsMove } from "../../../types/realtime.ts";
import type { TabConfig } from "../../../types/tab-config.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { defaultTabTitle } from "../../conversation/thread/context/tab-context.ts";
import type { RecentItem } from "../../workspace/recents/recent-item.ts";
import { keyAndLabel } from "../../workspace/recents/recent-tabs.ts";
import type { SidebarPinConfig } from "../../workspace/sidebar/sidebar-pins.ts";
import type { PinnedItem } from "../../workspace/tabs/pins/pinned-item.ts";
import { newPathOf } from "./moved-file-path.ts";

/** Pins, closed tabs and recent files lead to where a file lies now. */
export function followWithReferences(runtime: AppRuntime, move: FsMove) {
  const { panes, recentlyClosed, recents } = runtime;
  runInAction(() => {
    panes.work.tabs.pins.renew((pin) => movedPin(pin, move));
    panes.sidebarPins.renew((pin) => movedPin(pin, move));
    recentlyClosed.renewTabs((config) => movedConfig(config, move));
    recents.renew((item) => movedRecent(item, move));
  });
}

/** The same object for what the move does not concern. */
function movedConfig<Config extends TabConfig | SidebarPinConfig>(
  config: Config,
  move: FsMove,
): Config {
  const filePath = config.type === "file" ? newPathOf(config, move) : null;
  if (filePath === null) return config;
  return { ...config, filePath, containerId: move.to.containerId, location: undefined };
}

function movedPin<Config extends SidebarPinConfig>(
  pin: PinnedItem<Config>,
  move: FsMove,
): PinnedItem<Config> {
  const config = movedConfig(pin.config, move);
  if (config === pin.config || config.type !== "file" || pin.config.type !== "file") return pin;
  const hadFileName = pin.title === lastPathSegment(pin.config.filePath);
  return { ...pin, config, title: hadFileName ? lastPathSegment(config.filePath) : pin.title };
}

function movedRecent<Item extends RecentItem>(item: Item, move: FsMove): Item {
  const before = item.config;
  const config = before && movedConfig(before, move);
  if (!config || config === before) return item;
  const [id, label] = keyAndLabel(config) ?? [item.id, item.subtitle];
  const [, oldLabel = ""] = keyAndLabel(before) ?? [];
  const hadOwnTitle = item.title !== defaultTabTitle(before);
  return {
    ...item,
    id,
    config,
    title: hadOwnTitle ? item.title : defaultTabTitle(config),
    subtitle: item.subtitle.replace(oldLabel, () => label),
  };
}
