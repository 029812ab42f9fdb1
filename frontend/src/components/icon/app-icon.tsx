import { observer } from "mobx-react-lite";
import { type ReactNode, useEffect } from "react";
import { narrowed } from "#shared/runtime/ground/stores/narrowed.ts";
import { AppLetterTile } from "../avatar/app-letter-tile.tsx";
import { usePictureServices } from "../page-services.ts";
import { tileRadius } from "../tokens/corners.ts";
import { ArrivingImage } from "./arriving-image.tsx";

interface AppIconProps {
  /** Without one, the app has the picture and the name that the drive knows by its id. */
  iconUrl?: string | null;
  appId?: string | null;
  appName?: string | null;
  size?: number;
  radius?: number;
  contentFit?: "cover" | "contain";
  /** What stands for an app without a picture. */
  fallback?: "letter" | "none";
  /** In place of the letter. */
  fallbackNode?: ReactNode;
}

export const AppIcon = observer(function AppIcon({
  iconUrl: ownIconUrl,
  appId,
  appName: givenName,
  size = 14,
  radius = tileRadius(size),
  contentFit = "cover",
  fallback = "letter",
  fallbackNode,
}: AppIconProps) {
  const { assetCache, drive } = usePictureServices();
  const known = (names: "driveItemIconMap" | "driveItemNameMap") =>
    appId ? narrowed(() => drive?.data[names].get(appId)) : undefined;
  const iconUrl = ownIconUrl || known("driveItemIconMap");
  const appName = givenName || known("driveItemNameMap");
  const asset = { kind: "icon", url: iconUrl } as const;
  const { readyRenderUri } = assetCache.view(asset);

  useEffect(() => {
    if (iconUrl) assetCache.ensure({ kind: "icon", url: iconUrl });
  }, [assetCache, iconUrl]);

  const letterTile = <AppLetterTile appId={appId} appName={appName} size={size} radius={radius} />;
  if (!readyRenderUri) return fallbackNode ?? (fallback === "none" ? null : letterTile);
  return (
    <ArrivingImage
      src={readyRenderUri}
      size={size}
      // A list may round all of its icons alike.
      radius={`var(--icon-r, ${radius}px)`}
      fit={contentFit}
      placeholder={fallbackNode ?? letterTile}
      onError={() => assetCache.markFailed(asset)}
    />
  );
});
