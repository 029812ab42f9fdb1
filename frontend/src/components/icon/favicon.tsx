import { GlobeIcon } from "@phosphor-icons/react/Globe";
import { observer } from "mobx-react-lite";
import { useContext, useEffect } from "react";
import { useAssetCache } from "../page-services.ts";
import { PictureGateContext } from "../picture-gate.ts";
import { ArrivingImage } from "./arriving-image.tsx";

interface FaviconProps {
  /** The page whose sign it is. */
  url: string;
  faviconUrl?: string | null;
  size?: number;
  radius?: number;
  fallbackSize?: number;
}

/** The sign of a web page; a globe for one that has none. */
export const Favicon = observer(function Favicon({
  url,
  faviconUrl,
  size = 16,
  radius = Math.max(2, Math.round(size * 0.14)),
  fallbackSize = size + 2,
}: FaviconProps) {
  const assetCache = useAssetCache();
  const gate = useContext(PictureGateContext);
  const { id, url: address, readyRenderUri } = assetCache.faviconView({ url, faviconUrl });
  // To fetch it is to tell its site.
  const mayLoad = address !== null && gate?.mayLoad(address) !== false;

  // The id also tells the theme: a site may have another sign for light pages.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the id says when to ask again
  useEffect(() => {
    if (mayLoad) assetCache.ensureFavicon({ url, faviconUrl });
  }, [assetCache, id, mayLoad]);

  const glyph = <GlobeIcon size={fallbackSize} color="var(--text-secondary)" />;
  if (!readyRenderUri || !mayLoad) return glyph;
  return (
    <ArrivingImage
      src={readyRenderUri}
      size={size}
      radius={`${radius}px`}
      fit="contain"
      placeholder={glyph}
      onError={() => assetCache.markFaviconFailed({ url, faviconUrl }, readyRenderUri)}
    />
  );
});
