/*
 * Draws a connector's icon in a tile, taking the first source that is there: the provider's logo,
 * the item's own icon, or a letter from the name.
 */
import { t } from "@lingui/core/macro";
import type { ConnectorItem } from "#shared/runtime/apps/connections/connector-item.ts";
import { IconTile, LetterIcon } from "../../../components/catalog/icon-tile.tsx";
import {
  hasProviderLogo,
  providerLogoDataUrl,
} from "../../../components/catalog/provider-logos.ts";
import { AppIcon } from "../../../components/icon/app-icon.tsx";
import { SimpleTooltip } from "../../../components/tooltip/simple-tooltip.tsx";

/**
 * IconTile hands its child function the size for the picture inside, so all three kinds are drawn
 * to the same measure.
 */
export function ConnectorIcon({ item, size = 40 }: { item: ConnectorItem; size?: number }) {
  // A provider logo wins even when iconUrl is set. AppIcon is keyed by iconUrl, so a new address
  // mounts a fresh one and no state of the former picture carries over.
  const { iconUrl, name, providerKey } = item;
  return (
    <IconTile size={size}>
      {(iconSize) =>
        providerKey && hasProviderLogo(providerKey) ? (
          <img alt="" src={providerLogoDataUrl(providerKey)} width={iconSize} height={iconSize} />
        ) : (
          <AppIcon
            key={iconUrl}
            iconUrl={iconUrl}
            size={iconSize}
            contentFit="contain"
            fallbackNode={
              <SimpleTooltip content={t`${name} doesn't have a logo`}>
                <span>
                  <LetterIcon name={name} size={iconSize} />
                </span>
              </SimpleTooltip>
            }
          />
        )
      }
    </IconTile>
  );
}
