/*
 * Lets a tab be shown, named and closed from its config alone. Title, icon and address are all
 * derived from that config, and `setUrl` and `resetForOpen` both change it through `update`, so
 * what is shown follows from one place.
 */
import { t } from "@lingui/core/macro";
import { action, observable, observableRef } from "mobx";
import type { DesktopTabConfig, TabConfig, TabType } from "../../../types/tab-config.ts";
import { type TabIcon, tabIconForConfig } from "../../ground/icons/tab-icon.ts";
import { tabTypeRegistry } from "../../workspace/tabs/config/tab-types.ts";
import type { TabCloseConfirm } from "../../workspace/tabs/open-tab.ts";

export function titleOfType(type: TabType): string {
  // Built on each call, so that the titles are translated into the language active at that time.
  // Types not listed take their title from the registry.
  const titles: Partial<Record<TabType, string>> = {
    browser: t`Browser`,
    terminal: t`Terminal`,
    desktop: t`Desktop`,
    "browser-history": t`Browser history`,
    "browser-downloads": t`Browser downloads`,
    "browser-adblock": t`Ad blocker`,
  };
  return titles[type] ?? tabTypeRegistry[type].title;
}

/** Stands for every type of tab whose own class is still to come. It holds what it is told. */
export class PlaceholderTab<Config extends TabConfig = TabConfig> {
  readonly type: Config["type"];
  /**
   * Only the reference is observed. A change inside the object would go unnoticed, so the config
   * has to be replaced as a whole.
   */
  @observableRef accessor config: Config;
  @observable accessor pendingClose = false;
  /** No session is ever reached, so there is none to ask about. */
  status = "failed";

  constructor(
    readonly id: string,
    config: Config,
  ) {
    this.type = config.type;
    this.config = config;
  }

  get title(): string {
    return this.field("computerLabel") ?? this.url ?? titleOfType(this.type);
  }

  get displayTitle(): string {
    return this.title;
  }

  get tabIcon(): TabIcon {
    const config: TabConfig = this.config;
    if (config.type === "browser" && !config.incognito && !config.favicon) {
      if (!/^https?:/i.test(config.url ?? "")) return { kind: "static", icon: "globe" };
    }
    return tabIconForConfig(config);
  }

  get browserTabId() {
    return this.field("browserTabId");
  }

  get url() {
    return this.field("url");
  }

  get sessionId() {
    return this.field("sessionId");
  }

  @action setPendingClose(isPending: boolean) {
    this.pendingClose = isPending;
  }

  getCloseConfirm(): TabCloseConfirm | null {
    // Null means there is nothing to confirm before closing.
    return null;
  }

  setUrl(url: string) {
    this.update({ url });
  }

  beginPlatformNavigation(_url: string) {}

  syncNavigationState(_state: object) {}

  setStatus(status: string) {
    this.status = status;
  }

  resetForOpen(config: DesktopTabConfig) {
    this.update(config);
  }

  private field(name: string): string | undefined {
    // Not every type of config has each field, so it is read by name and is undefined where it is
    // missing.
    return Reflect.get(this.config, name) as string | undefined;
  }

  @action private update(fields: object) {
    // Merges into a new object: fields that are not named keep their values, and the new reference
    // is what tells observers.
    this.config = { ...this.config, ...fields };
  }
}
