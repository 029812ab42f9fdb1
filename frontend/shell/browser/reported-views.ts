import { listOf } from "#shared/json.ts";
import type { FocusReport } from "#shared/types/focus.ts";
import type { Clock } from "../clock.ts";
import type { ViewManager } from "../views/view-manager.ts";
import type { ShellWindow } from "../windows/shell-window.ts";

/** So long the client may take to draw what comes in the place of a view. */
const drawingMs = 200;

/**
 * Keeps the views of a window in step with what its client says is in view, beside the client's own calls: one page
 * comes in the place of another before the client has drawn anything, and none stays that it has forgotten.
 */
export class ReportedViews {
  // The client may not know that they are hidden.
  private readonly hiddenPreviews = new Set<string>();
  private readonly hiddenPanels = new Set<string>();
  private stopTimer: (() => void) | null = null;

  constructor(
    private readonly shellWindow: ShellWindow,
    private readonly clock: Clock,
  ) {}

  syncBrowserVisibilityFromRendererState(state: FocusReport) {
    const { browserTabs, appTabs, browserSidePanel, focusReconciler } = this.shellWindow;
    const { views, visibleTabIds, boundsByTabId } = browserTabs;
    const coming = listOf(state.visibleBrowserTabIds)
      .map(String)
      .filter((id) => views.has(id) && boundsByTabId.has(id) && !visibleTabIds.has(id));
    for (const id of coming) browserTabs.showView(id);
    for (const id of listOf(state.visibleBrowserTabIds).map(String)) {
      if (this.hiddenPanels.delete(id)) browserSidePanel.showView(id);
    }
    for (const id of listOf(state.visibleAppPreviewIds).map(String)) {
      if (this.hiddenPreviews.delete(id)) appTabs.showView(id);
    }
    // The keyboard goes straight from one page to the next, before the first is hidden.
    focusReconciler.setRendererState(state);

    this.stopTimer?.();
    const hide = () => this.hideOthers(state);
    if (coming.length > 0) hide();
    else this.stopTimer = this.clock.after(drawingMs, hide);
  }

  stop() {
    this.stopTimer?.();
  }

  private hideOthers({ browserTabId, ...state }: FocusReport) {
    const { browserTabs, appTabs, browserSidePanel } = this.shellWindow;
    // The client hides the active one itself when something covers it.
    const active = state.activeTabKind === "browser" ? [browserTabId] : [];
    const pages = new Set([...listOf(state.visibleBrowserTabIds), ...active]);
    for (const id of [...browserTabs.visibleTabIds]) if (!pages.has(id)) browserTabs.hideView(id);
    const previews = new Set(listOf(state.visibleAppPreviewIds));
    hideAllBut(previews, appTabs, this.hiddenPreviews);
    hideAllBut(pages, browserSidePanel, this.hiddenPanels);
  }
}

function hideAllBut(shown: ReadonlySet<unknown>, views: ViewManager, hidden: Set<string>) {
  for (const id of [...views.visibleTabIds]) {
    if (shown.has(id)) continue;
    hidden.add(id);
    views.hideView(id);
  }
}
