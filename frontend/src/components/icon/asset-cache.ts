import { createContext, useContext } from "react";
import type { AssetRenderCache } from "#shared/runtime/images/asset-render-cache.ts";

/** The page's cache of remote pictures. A page that only draws panels has one of its own. */
export const AssetCache = createContext<AssetRenderCache | null>(null);

export function useAssetCache(): AssetRenderCache {
  const cache = useContext(AssetCache);
  if (!cache) throw new Error("Pictures need an AssetCache around them");
  return cache;
}
