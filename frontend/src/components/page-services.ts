import { createContext, useContext } from "react";
import type { DriveData } from "#shared/runtime/files/drive/drive-data.ts";
import type { AssetRenderCache } from "#shared/runtime/files/previews/asset-render-cache.ts";
import type { ShortcutStore } from "#shared/runtime/ground/shortcuts/shortcut-store.ts";

/**
 * What controls need of the page that they stand in. The kit never imports the runtime for this: a
 * page that only draws panels has none.
 */
export interface PageServices {
  assetCache: AssetRenderCache;
  shortcut?: Pick<ShortcutStore, "pushLayer">;
  /** Knows the apps of the open space. */
  drive?: { data: Pick<DriveData, "driveItemIconMap" | "driveItemNameMap"> };
  /** What a text shows of the pictures, files and apps that it names, where not all can be read; else it has links. */
  embeds?: "pictures" | "none";
  /** False where nothing can be downloaded. */
  savesFiles?: boolean;
}

export const PageServicesContext = createContext<PageServices | null>(null);

export function usePictureServices(): PageServices {
  const services = useContext(PageServicesContext);
  if (!services) throw new Error("Pictures need the services of a page around them");
  return services;
}

export function useAssetCache(): AssetRenderCache {
  return usePictureServices().assetCache;
}
