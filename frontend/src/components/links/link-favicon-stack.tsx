/*
 * Shows the links of a message as a short row of overlapping circles. The distinct icons are
 * sorted into sites with a usable picture and the rest, sites without one are reduced to a single
 * entry, and the result is ordered and cut to the maximum.
 */
import { observer } from "mobx-react-lite";
import { useContext } from "react";
import styled from "styled-components";
import type { LinkChipView } from "#shared/runtime/conversation/links/link-chip-view.ts";
import {
  distinctLinkIcons,
  linkIconKey,
} from "#shared/runtime/conversation/links/message-links.ts";
import { useAssetCache } from "../page-services.ts";
import { PictureGateContext } from "../picture-gate.ts";
import { LinkIcon } from "./link-icon.tsx";

const Stack = styled.span`
  display: inline-flex;
  vertical-align: middle;
`;

/**
 * The border adds to the 22 pixels, so a circle is 30 wide and each further one adds 20: four take
 * 90.
 */
const Circle = styled.span`
  position: relative;
  display: grid;
  box-sizing: content-box;
  place-items: center;
  width: 22px;
  height: 22px;
  border: 4px solid var(--thread-bg, var(--bg-main));
  border-radius: 50%;
  background: var(--bg-elevated);

  & + & {
    margin-left: -10px;
  }
`;

interface LinkFaviconStackProps {
  views: readonly LinkChipView[];
  max?: number;
}

/** The icons of a message's links, those of sites that have one first. */
export const LinkFaviconStack = observer(function LinkFaviconStack({
  views,
  max = 4,
}: LinkFaviconStackProps) {
  const assetCache = useAssetCache();
  const gate = useContext(PictureGateContext);
  // False for icons that aren't favicons. A picture counts while it hasn't failed; without a gate
  // it may load, as only an explicit refusal rules it out.
  const hasPicture = ({ href, iconDescriptor: icon }: LinkChipView) => {
    if (icon.kind !== "favicon") return false;
    const favicon = { url: icon.pageUrl ?? href, faviconUrl: icon.url };
    const { status, url } = assetCache.faviconView(favicon);
    return url !== null && status !== "failed" && gate?.mayLoad(url) !== false;
  };
  const icons = distinctLinkIcons(views);
  // One globe stands for all sites without a picture.
  const globes = icons.filter((view) => {
    return view.iconDescriptor.kind === "favicon" && !hasPicture(view);
  });
  // The filter yields a new array, so sorting leaves the list of icons alone, and equal entries
  // keep their order. A site without a picture, a file, a site with one and another site without
  // become: the site with a picture, the globe, the file. Cutting comes last, so pictures aren't
  // lost to earlier globes.
  const shown = icons
    .filter((view) => !globes.includes(view) || view === globes[0])
    .sort((a, b) => Number(hasPicture(b)) - Number(hasPicture(a)))
    .slice(0, max);

  return (
    <Stack aria-hidden="true">
      {shown.map((view) => (
        <Circle key={linkIconKey(view)}>
          <LinkIcon view={view} />
        </Circle>
      ))}
    </Stack>
  );
});
