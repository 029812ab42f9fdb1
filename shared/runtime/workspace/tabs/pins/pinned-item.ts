import type { TabConfig, TabType } from "../../../../types/tab-config.ts";
import { newTabId } from "../config/tab-types.ts";

/** Stands for what a tab shows, whether or not such a tab is open. */
export interface PinnedItem<Config = TabConfig> {
  readonly id: string;
  readonly config: Config;
  /** Shown while no tab is open for it. */
  readonly title: string;
  /** The tab that it was made from, or that it has opened. */
  readonly tabId?: string;
}

export function newPinId(): string {
  return `pin-${newTabId()}`;
}

/** What a pin keeps of a tab: the app of its logs, of a web page not the way there, and of a file no text, which would grow stale. */
export function pinFormOf(config: TabConfig, title: string): TabConfig {
  if (config.type === "file") return { ...config, text: undefined };
  if (config.type === "browser") return { ...config, history: undefined };
  if (!appIdOf(config)) return config;
  const { spaceId = "", appId, appName, iconUrl } = config as Extract<TabConfig, { type: "app" }>;
  return { type: "app", spaceId, appId, appName: appName || title, iconUrl };
}

export function appIdOf(config: TabConfig): string | undefined {
  return config.type === "app" || config.type === "app-logs" ? config.appId : undefined;
}

/** The pin itself when it stands for something else, or has the name already. */
export function withAppName<Pin extends PinnedItem<{ type: string }>>(
  pin: Pin,
  appId: string,
  appName: string,
): Pin {
  const config = pin.config as Partial<Extract<TabConfig, { type: "app" }>>;
  if (config.type !== "app" || config.appId !== appId || config.appName === appName) return pin;
  return { ...pin, title: appName, config: { ...config, appName } };
}

/** Which fields of a pin and a tab must agree; a type that is not listed never matches. */
const matchedFields: Partial<Record<TabType, string[]>> = {
  thread: ["threadId"],
  browser: ["url", "computerId", "incognito"],
  file: ["filePath", "spaceId"],
  terminal: ["sessionId"],
  desktop: ["sessionId", "computerId"],
  agent: ["agentId"],
  vault: [],
  skills: [],
  "browser-history": [],
  "browser-downloads": [],
  "browser-adblock": [],
};

export function pinMatchesConfig(pinned: TabConfig, config: TabConfig): boolean {
  if (appIdOf(pinned)) return appIdOf(pinned) === appIdOf(config);
  if (pinned.type !== config.type) return false;
  const both = (field: string) => [Reflect.get(pinned, field), Reflect.get(config, field)];
  const agree = (field: string) => Reflect.get(pinned, field) === Reflect.get(config, field);
  if (both("browserTabId").some(Boolean)) return agree("browserTabId");
  if (pinned.type === "file") {
    // Two folders may each hold a file of that path.
    const [home, otherHome] = [pinned, config as typeof pinned].map(
      (file) => file.containerId || file.computerId,
    );
    if (home && otherHome && home !== otherHome) return false;
  }
  return matchedFields[pinned.type]?.every(agree) ?? false;
}

export function findPinnedItemForConfig(
  pins: readonly PinnedItem[],
  config: TabConfig,
): PinnedItem | undefined {
  return pins.find((pin) => pinMatchesConfig(pin.config, config));
}
