/*
 * Shows the download for the system in use and, on request, the ways to other platforms below it.
 * The label found from the user agent decides first: anything but Linux ends in a sentence without
 * buttons. Otherwise it picks the logo, and every button or menu entry passes its address to the
 * one onOpen callback.
 */
import { t } from "@lingui/core/macro";
import { AppStoreLogoIcon } from "@phosphor-icons/react/AppStoreLogo";
import { DotsThreeIcon } from "@phosphor-icons/react/DotsThree";
import styled from "styled-components";
import { DOWNLOAD_URL, MOBILE_STORE_URLS } from "#shared/build-settings/public-addresses.ts";
import { OutlineButton, PrimaryButton } from "../../components/button/button.tsx";
import {
  GlassMenu,
  GlassMenuContent,
  GlassMenuItem,
  GlassMenuPortal,
  GlassMenuTrigger,
} from "../../components/menu/glass-menu.tsx";
import { PageDescription } from "../../components/page/page-text.ts";
import { spacing } from "../../components/tokens/sizes.ts";
import { desktopSystems, detectDesktopOsLabel } from "./desktop-os.ts";

/**
 * The first child takes a whole row. The three that may follow share the next one: two equal
 * columns for the stores and a narrow one for the menu.
 */
const Buttons = styled.div`
  display: grid;
  grid-template-columns: 1fr 1fr auto;
  gap: ${spacing.md}px;

  > :first-child {
    grid-column: 1 / -1;
  }
`;

interface DownloadButtonsProps {
  offersOtherPlatforms: boolean;
  onOpen(url: string): void;
}

export function DownloadButtons({ offersOtherPlatforms, onOpen }: DownloadButtonsProps) {
  const osLabel = detectDesktopOsLabel(navigator.userAgent);
  if (osLabel !== "Linux") {
    return <PageDescription>{t`There is no desktop program for ${osLabel}.`}</PageDescription>;
  }
  // Past the check above the label is Linux, so this is the logo of that entry.
  const { Logo } = desktopSystems[osLabel];
  return (
    <Buttons>
      <PrimaryButton
        fullWidth
        $size="xl"
        left={<Logo size={16} weight="fill" />}
        onClick={() => onOpen(DOWNLOAD_URL)}
      >
        {t`Download for ${osLabel}`}
      </PrimaryButton>
      {offersOtherPlatforms && <OtherPlatforms onOpen={onOpen} />}
    </Buttons>
  );
}

/**
 * Returns a fragment because its three controls must be direct children of the grid; a wrapper
 * would put them all into one column. The menu has an entry for each desktop system, whose path is
 * appended to the download address.
 */
function OtherPlatforms({ onOpen }: Pick<DownloadButtonsProps, "onOpen">) {
  return (
    <>
      <OutlineButton
        fullWidth
        $size="xl"
        left={<AppStoreLogoIcon size={16} weight="bold" color="var(--blue)" />}
        onClick={() => onOpen(MOBILE_STORE_URLS.ios)}
      >
        {t`App Store`}
      </OutlineButton>
      <OutlineButton
        fullWidth
        $size="xl"
        left={<PlayGlyph />}
        onClick={() => onOpen(MOBILE_STORE_URLS.android)}
      >
        {t`Google Play`}
      </OutlineButton>
      <GlassMenu modal={false}>
        <GlassMenuTrigger asChild>
          <OutlineButton square $size="xl" aria-label={t`Other platforms`}>
            <DotsThreeIcon size={16} weight="bold" />
          </OutlineButton>
        </GlassMenuTrigger>
        <GlassMenuPortal>
          <GlassMenuContent align="end" sideOffset={6}>
            {Object.entries(desktopSystems).map(([label, { Logo, path }]) => (
              <GlassMenuItem key={label} onSelect={() => onOpen(`${DOWNLOAD_URL}${path}`)}>
                <Logo size={14} weight="fill" />
                {label}
              </GlassMenuItem>
            ))}
          </GlassMenuContent>
        </GlassMenuPortal>
      </GlassMenu>
    </>
  );
}

/**
 * Four shapes that meet at the point 7.5, 7. Hidden from screen readers, as the button's text
 * already names the store.
 */
function PlayGlyph() {
  return (
    <svg width={14} height={14} viewBox="0 0 14 14" aria-hidden="true">
      <path fill="#4285f4" d="M1.5 .5 7.5 7l-6 6.5z" />
      <path fill="#34a853" d="M1.5 .5 9.6 5 7.5 7z" />
      <path fill="#fbbc04" d="M9.6 5 13.2 7 9.6 9 7.5 7z" />
      <path fill="#ea4335" d="M1.5 13.5 7.5 7l2.1 2z" />
    </svg>
  );
}
