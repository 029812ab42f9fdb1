import { createContext, useContext } from "react";
import type { AssetRenderCache } from "#shared/runtime/images/asset-render-cache.ts";
import type { ShortcutStore } from "#shared/runtime/shortcuts/shortcut-store.ts";

/**
 * What controls need of the page that they stand in. The kit never imports the runtime for this: a
 * page that only draws panels has none.
 */
export interface PageServices {
  assetCache: AssetRenderCache;
  shortcut?: Pick<ShortcutStore, "pushLayer">;
}

export const PageServicesContext = createContext<PageServices | null>(null);

export function useAssetCache(): AssetRenderCache {
  const services = useContext(PageServicesContext);
  if (!services) throw new Error("Pictures need the services of a page around them");
  return services.assetCache;
}
