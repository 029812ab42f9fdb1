/*
 * Offers the desktop download as one wide button, or a sentence saying there is none when the user
 * agent points to another system. The click only hands the address to onOpen, so the caller
 * decides how it is opened.
 */
import { t } from "@lingui/core/macro";
import { LinuxLogoIcon } from "@phosphor-icons/react/LinuxLogo";
import { DOWNLOAD_URL } from "#shared/build-settings/public-addresses.ts";
import { PrimaryButton } from "../../components/button/button.tsx";
import { PageDescription } from "../../components/page/page-text.ts";

/** The desktop program runs on Linux alone. */
export function DownloadButton({ onOpen }: { onOpen(url: string): void }) {
  const osLabel = detectDesktopOsLabel(navigator.userAgent);
  if (osLabel !== "Linux") {
    return <PageDescription>{t`There is no desktop program for ${osLabel}.`}</PageDescription>;
  }
  return (
    <PrimaryButton
      fullWidth
      $size="xl"
      left={<LinuxLogoIcon size={16} weight="fill" />}
      onClick={() => onOpen(DOWNLOAD_URL)}
    >
      {t`Download for ${osLabel}`}
    </PrimaryButton>
  );
}

function detectDesktopOsLabel(userAgent: string): "macOS" | "Windows" | "Linux" {
  // Apple marks are tested first, then Windows; an agent with neither counts as Linux.
  if (/Mac|iPhone|iPad|iPod/.test(userAgent)) return "macOS";
  return userAgent.includes("Win") ? "Windows" : "Linux";
}
