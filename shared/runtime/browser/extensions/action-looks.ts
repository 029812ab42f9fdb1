import { action, observable } from "mobx";
import { chromeTabIdFor } from "../../../types/chrome-tab-id.ts";
import type { ExtensionLooks } from "../../../types/extension-bridge.ts";
import type { ActionLook } from "../../../types/extensions.ts";

/** What extensions have made of their buttons while they run: a badge, another title or picture. */
export class ActionLooks {
  /** By the ids of their rows. */
  private readonly looks = observable.map<string, readonly ActionLook[]>([], { deep: false });

  readonly take = action(({ browserExtensionId, looks }: ExtensionLooks) => {
    this.looks.set(browserExtensionId, looks);
  });

  /** As the button looks beside that tab. */
  lookOf(browserExtensionId: string, browserTabId: string): Omit<ActionLook, "tabId"> {
    const looks = this.looks.get(browserExtensionId) ?? [];
    const find = (tabId: number | null) => looks.find((look) => look.tabId === tabId);
    const [own, usual] = [find(chromeTabIdFor(browserTabId)), find(null)];
    return {
      title: own?.title ?? usual?.title,
      icon: own?.icon ?? usual?.icon,
      badge: own?.badge ?? usual?.badge,
      badgeBackground: own?.badgeBackground ?? usual?.badgeBackground,
      badgeColor: own?.badgeColor ?? usual?.badgeColor,
      isEnabled: own?.isEnabled ?? usual?.isEnabled,
    };
  }
}
