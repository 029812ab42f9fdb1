import { AppleLogoIcon } from "@phosphor-icons/react/AppleLogo";
import { LinuxLogoIcon } from "@phosphor-icons/react/LinuxLogo";
import { WindowsLogoIcon } from "@phosphor-icons/react/WindowsLogo";

/** The systems that the desktop program is built for, each with its place on the download page. */
export const desktopSystems = {
  macOS: { Logo: AppleLogoIcon, path: "/mac" },
  Windows: { Logo: WindowsLogoIcon, path: "/windows" },
  Linux: { Logo: LinuxLogoIcon, path: "/linux" },
};

export function detectDesktopOsLabel(userAgent: string): keyof typeof desktopSystems {
  if (/Mac|iPhone|iPad|iPod/.test(userAgent)) return "macOS";
  return userAgent.includes("Win") ? "Windows" : "Linux";
}
