import { runInAction } from "mobx";
import type { BrowserBridge } from "../../../types/browser-bridge.ts";
import type { EngineEventPayloads } from "../../../types/browser-engine.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import type { LoadFailure, WebPage } from "./web-page.ts";

type EngineFailure = Pick<EngineEventPayloads["navigation_failed"], "errorCode" | "message">;

/** Chromium's codes for a host that has no address, or no server. */
const missingServerCodes = new Set([-7, -15, -21, -102, -104, -105, -106, -109, -118, -137]);

export function toLoadFailure({ errorCode, message }: EngineFailure): LoadFailure {
  return { isServerMissing: missingServerCodes.has(errorCode), message };
}

/** Takes over what pages do. A title may change at any rate: it is drawn with the next frame. */
export function followPages(
  bridge: BrowserBridge,
  pages: ReadonlyMap<string, WebPage>,
  scheduleFrame: (callback: () => void) => void,
): Disposer {
  const waiting = new Map<WebPage, Partial<WebPage>>();
  const flush = () => {
    runInAction(() => {
      for (const [page, looks] of waiting) page.update(looks);
      waiting.clear();
    });
  };
  const changeLooks = (tabId: string, looks: Partial<WebPage>) => {
    const page = pages.get(tabId);
    if (!page) return;
    if (waiting.size === 0) scheduleFrame(flush);
    waiting.set(page, { ...waiting.get(page), ...looks });
  };
  const disposers = [
    bridge.onNavigated(({ tabId, ...fields }) => pages.get(tabId)?.update(fields)),
    bridge.onLoadingChanged(({ tabId, loading }) => {
      const page = pages.get(tabId);
      if (loading) page?.beginLoading();
      else page?.update({ isLoading: false });
    }),
    bridge.onLoadFailed(({ tabId, ...failure }) => pages.get(tabId)?.fail(toLoadFailure(failure))),
    bridge.onTitleChanged(({ tabId, title }) => changeLooks(tabId, { title })),
    bridge.onFaviconChanged(({ tabId, favicon }) => changeLooks(tabId, { favicon })),
    bridge.onThemeChanged(({ tabId, color, topEdgeUniform }) =>
      changeLooks(tabId, { themeColor: color, topEdgeUniform }),
    ),
    bridge.onRendererCrashed(({ tabId }) =>
      pages.get(tabId)?.update({ isCrashed: true, isHanging: false, isLoading: false }),
    ),
    bridge.onHangingChanged(({ tabId, ...fields }) => pages.get(tabId)?.update(fields)),
    bridge.onAudioStateChanged(({ tabId, ...fields }) => pages.get(tabId)?.update(fields)),
    bridge.onMemoryStats((stats) =>
      runInAction(() => {
        for (const [tabId, memoryKB] of Object.entries(stats))
          pages.get(tabId)?.update({ memoryKB });
      }),
    ),
  ];
  return () => {
    for (const dispose of disposers) dispose();
  };
}
