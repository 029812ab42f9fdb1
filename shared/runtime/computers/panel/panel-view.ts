import { action, observable } from "mobx";

const tabsAStep = 10;

/** How the pages about computers show what they list. Which rows are open is known to `computerSettings`. */
export class PanelView {
  @observable accessor isCreatingComputer = false;
  private readonly shownTabs = observable.map<string, number>();
  private readonly collapsedPreviews = observable.set<string>();

  /** How many of its `total` tabs a list shows. */
  visibleBrowserTabCount(key: string, total: number): number {
    return Math.min(this.shownTabs.get(key) ?? tabsAStep, total);
  }

  @action showMoreBrowserTabs(key: string, total: number) {
    const shown = this.shownTabs.get(key) ?? tabsAStep;
    this.shownTabs.set(key, Math.min(shown + tabsAStep, total));
  }

  isAppPreviewCollapsed(computerId: string, appId: string): boolean {
    return this.collapsedPreviews.has(`${computerId}:${appId}`);
  }

  @action toggleAppPreviewCollapsed(computerId: string, appId: string) {
    const key = `${computerId}:${appId}`;
    if (!this.collapsedPreviews.delete(key)) this.collapsedPreviews.add(key);
  }
}
