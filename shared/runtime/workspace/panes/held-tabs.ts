import { computed } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import { isIncognitoPage } from "../tabs/config/stored-config.ts";
import { represents } from "../tabs/pins/tab-pins.ts";
import { readStoredTabs } from "../tabs/tab-persistence.ts";

const storedList = /^(?:pane-pins:)?(tabs:.+):work$/;

/** What the window holds for its user in all spaces: the panes have the tabs of the open one, its storage those of the others. */
export class HeldTabs {
  constructor(private readonly runtime: AppRuntime) {}

  /** Nobody would miss the window. A conversation shows in every one. */
  get isEmpty(): boolean {
    const { pinnedItems, tabs } = this.runtime.panes.work.tabs;
    const isHeldHere = pinnedItems.length > 0 || tabs.some((tab) => !isIncognitoPage(tab.config));
    return !isHeldHere && this.outOfView.every(({ pins, tabs }) => pins.length + tabs.length === 0);
  }

  /** Of the web pages and shells that have a tab in a space out of view. */
  get sessionIdsOutOfView(): string[] {
    return this.outOfView.flatMap(({ tabs }) =>
      tabs.flatMap(({ config }) => {
        if (config.type === "terminal") return config.sessionId ?? [];
        return config.type === "browser" ? (config.browserTabId ?? []) : [];
      }),
    );
  }

  isPagePinnedOutOfView(browserTabId: string): boolean {
    return this.outOfView.some(({ pins, tabs }) =>
      tabs.some(
        (tab) =>
          tab.config.type === "browser" &&
          tab.config.browserTabId === browserTabId &&
          pins.some((pin) => represents(pin, tab)),
      ),
    );
  }

  /** Nothing changes in a space before it opens again, so each list is read once. */
  @computed({ keepAlive: true }) private get outOfView() {
    const { panes, storage } = this.runtime;
    const { openScope, scopePrefix } = panes;
    const scopes = new Set(storage.keys().flatMap((key) => storedList.exec(key)?.[1] ?? []));
    return [...scopes]
      .filter((scope) => scope !== openScope && scopePrefix && scope.startsWith(scopePrefix))
      .map((scope) => ({
        pins: panes.work.tabs.pins.read(scope),
        tabs: readStoredTabs(storage, `${scope}:work`),
      }));
  }
}
