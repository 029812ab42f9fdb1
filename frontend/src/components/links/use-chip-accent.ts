/*
 * Finds the accent of a chip. For an app with an icon, one effect has the asset cache fetch it and
 * the next has its dominant colour computed once it can be rendered.
 */
import { useEffect } from "react";
import {
  cachedDominantColor,
  loadDominantColor,
} from "#shared/runtime/conversation/links/dominant-color.ts";
import {
  type AccentCandidate,
  appIdOf,
  mentionAccent,
} from "#shared/runtime/conversation/links/link-chip-view.ts";
import { runtime } from "../../runtime.ts";
import { useAssetCache } from "../page-services.ts";

/** For an `observer`: an app takes the colour of its icon as soon as that is known. */
export function useChipAccent(candidate: AccentCandidate): string | null {
  const assetCache = useAssetCache();
  const appId = appIdOf(candidate);
  const url = appId && runtime.drive.data.driveItemIconMap.get(appId);
  const renderUri = url && assetCache.view({ kind: "icon", url }).readyRenderUri;

  useEffect(() => {
    if (url) assetCache.ensure({ kind: "icon", url });
  }, [assetCache, url]);
  useEffect(() => void loadDominantColor(renderUri), [renderUri]);

  // Without an app, an icon or a colour that is known yet, the accent falls back to the
  // candidate's own.
  return (renderUri && cachedDominantColor(renderUri)) || mentionAccent(candidate);
}
