import { API_URL } from "#shared/build-settings/build-settings.ts";
import type { AppRuntime } from "#shared/runtime/app-runtime.ts";
import { AssetRenderCache } from "#shared/runtime/files/previews/asset-render-cache.ts";
import { documentThemeMode } from "#shared/runtime/ground/page/document-theme.ts";
import type { CachedAsset } from "#shared/runtime/platform-hooks.ts";
import type { PageServices } from "../../components/page-services.ts";

const assets = () => window.tovane?.asset;

/** Without a database: the client keeps the books on pictures. */
const assetHost = {
  browser: { faviconOf: () => null },
  readCachedAsset: async (id: string) => (await assets()?.read(id)) ?? null,
  cacheRemoteAsset: async (id: string, url: string): Promise<CachedAsset | null> =>
    (await assets()?.writeRemote(id, url, {}, documentThemeMode())) ?? null,
  deleteCachedAsset: async () => {},
  releaseCachedAssetUri() {},
  isApiUrl: (url: string) => URL.canParse(url) && new URL(url).origin === new URL(API_URL).origin,
  db: { execute: async () => {} },
  theme: {
    get effectiveMode() {
      return documentThemeMode();
    },
  },
  drive: { cache: { eviction: { tickAssetCacheWrite() {} } } },
};

const nothingKnown = new Map<string, string>();

/**
 * Stands in the place of `frontend/src/runtime.ts` where a page only draws panels: that would start a second client.
 * It has what texts and fields in panels ask of the runtime; what would open something is left to the client.
 */
export const runtime = {
  assetCache: new AssetRenderCache(assetHost as unknown as AppRuntime),
  drive: { data: { driveItemIconMap: nothingKnown, driveItemNameMap: nothingKnown } },
  embeds: "pictures",

  copyToClipboard: async (text: string) => {
    await window.host?.writeClipboard?.(text);
    return true;
  },
  panes: {
    navigation: {
      smartOpenUrl: async (url: string) => window.host?.emit({ type: "panel:link", url }),
    },
  },
  thread: { list: { itemOf: () => undefined } },
  agents: { agentById: () => null },
  hoverPreview: { cardFor: () => ({}) },
} satisfies PageServices & Record<string, unknown>;
