import type { ProcessMetrics, View } from "#platform/desktop/contract.ts";
import type { MemorySample, TabNativeSignals } from "#shared/types/tab-signals.ts";
import type { Shell } from "../shell.ts";

/** Reading them holds everything up, and pages ask for each of their tabs at once. */
const APP_METRICS_CACHE_MS = 750;

/** By what pages pace their browser tabs: memory, signs of life, and rest for those that nobody sees. */
export function registerTabSignalRoutes(shell: Shell) {
  const { calls, clock, host, registry } = shell;
  let metrics: ProcessMetrics[] = [];
  let readAt = Number.NEGATIVE_INFINITY;
  const getCachedAppMetrics = () => {
    if (clock.now - readAt >= APP_METRICS_CACHE_MS) {
      metrics = host.app.getMetrics();
      readAt = clock.now;
    }
    return metrics;
  };
  /** The tabs of the window that has this one. */
  const ownerOf = (tabId: string) =>
    registry.getAll().find(({ browserTabs }) => browserTabs.views.has(tabId))?.browserTabs;
  const findView = (tabId: string) => {
    const view = ownerOf(tabId)?.views.get(tabId);
    return view && !view.page.isDestroyed() ? view : null;
  };

  calls.handle("memory:sample", (): MemorySample => {
    const { totalKb, freeKb } = host.system.memory();
    return {
      system: { total: totalKb, free: freeKb },
      appMetrics: getCachedAppMetrics().map(({ pid, workingSetKb, peakWorkingSetKb }) => ({
        pid,
        memory: { workingSetSize: workingSetKb, peakWorkingSetSize: peakWorkingSetKb },
      })),
    };
  });
  const signalsOf = (tabId: string, { page }: View): TabNativeSignals => {
    const url = page.getURL();
    const pid = page.getOSProcessId();
    const metrics = pid ? getCachedAppMetrics().find((entry) => entry.pid === pid) : undefined;
    const views = registry
      .getAll()
      .flatMap(({ appTabs, browserTabs }) => [
        ...appTabs.views.values(),
        ...browserTabs.views.values(),
      ]);
    const isInProcess = ({ page: other }: View) =>
      !other.isDestroyed() && other.getOSProcessId() === pid;
    return {
      audible: page.isCurrentlyAudible(),
      pid,
      workingSetKB: metrics?.workingSetKb ?? 0,
      pagesInProcess: views.filter(isInProcess).length,
      devToolsOpen: page.isDevToolsOpened(),
      // What a page has made, or a form has led to, lies at its address only until that page goes.
      hasValidCommittedUrl: !/^(blob:|$)/.test(url) && !page.isPosted(),
      isPdf: /\.pdf(?:$|[?#])/i.test(url),
      isBeingCaptured: page.isBeingCaptured(),
      hasPartner: shell.browser.hasPartner(tabId),
      isFullscreen: ownerOf(tabId)?.fillsWindow(tabId) ?? false,
      // Only the page itself knows.
      isPictureInPicture: false,
    };
  };
  calls.handle("tab:nativeSignals", (_, tabId) => {
    const view = findView(String(tabId));
    return view ? signalsOf(String(tabId), view) : null;
  });
  calls.handle("tab:freeze", (_, tabId) => {
    const page = findView(String(tabId))?.page;
    page?.setBackgroundThrottling(true);
    return page !== undefined;
  });
  calls.handle("tab:unfreeze", (_, tabId) => {
    const owner = findView(String(tabId)) && ownerOf(String(tabId));
    owner?.reapply(String(tabId));
    return Boolean(owner);
  });
  calls.registerWindowIpc<{ tabId?: string; isCovered?: boolean }>(
    "tab:cover",
    ({ browserTabs }, _, { tabId, isCovered = false } = {}) => {
      if (tabId) browserTabs.setCovered(tabId, isCovered);
    },
  );
}
