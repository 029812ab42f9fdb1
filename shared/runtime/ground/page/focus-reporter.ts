import { compareStructural, computed, reaction } from "mobx";
import type { FocusBridge, RendererFocusState } from "../../../types/focus.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { Disposer } from "../stores/disposers.ts";

/** Tells the shell which tab the user has before them, so that it can give the keyboard to the view of that. */
export class FocusReporter {
  constructor(
    private readonly runtime: Pick<AppRuntime, "panes">,
    private readonly shell: Pick<FocusBridge, "reportState">,
  ) {}

  start(): Disposer {
    return reaction(
      () => this.state,
      (state) => this.shell.reportState(state),
      { fireImmediately: true, equals: compareStructural },
    );
  }

  @computed private get state(): RendererFocusState {
    const { panes } = this.runtime;
    const tab = panes.activePane.activeTab;
    const isPreview = tab?.type === "app" && tab.viewMode === "preview";
    const browserTab = tab?.type === "browser" ? tab : null;
    return {
      activeTabKind: tab?.type ?? null,
      browserTabId: browserTab?.browserTabId ?? null,
      previewId: isPreview ? tab.id : null,
      omniboxFocused: browserTab?.addressBarFocused === true,
      visibleBrowserTabIds: panes.shownPageTabs.map(({ browserTabId }) => browserTabId),
      visibleAppPreviewIds: panes.all.flatMap(({ activeTab }) =>
        activeTab?.type === "app" && activeTab.viewMode === "preview" ? activeTab.id : [],
      ),
    };
  }
}
