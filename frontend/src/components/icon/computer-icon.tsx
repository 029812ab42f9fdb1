/*
 * Draws the glyph of a computer in two steps: its type and platform are turned into a name, and
 * the name is looked up in a table of shared elements. Callers that already have the name use the
 * second step alone.
 */
import { AppleLogoIcon } from "@phosphor-icons/react/AppleLogo";
import { DesktopIcon } from "@phosphor-icons/react/Desktop";
import { DeviceMobileIcon } from "@phosphor-icons/react/DeviceMobile";
import { GlobeIcon } from "@phosphor-icons/react/Globe";
import { LinuxLogoIcon } from "@phosphor-icons/react/LinuxLogo";
import { WindowsLogoIcon } from "@phosphor-icons/react/WindowsLogo";
import { cloneElement } from "react";
import { ownValue } from "#shared/json.ts";
import { computerIconName } from "#shared/runtime/computers/computer-kinds.ts";

const glyphs = {
  desktop: <DesktopIcon />,
  globe: <GlobeIcon />,
  "linux-logo": <LinuxLogoIcon />,
  "apple-logo": <AppleLogoIcon />,
  "windows-logo": <WindowsLogoIcon />,
  "device-mobile": <DeviceMobileIcon />,
};

interface ComputerIconProps {
  type: string;
  platform: string;
  size?: number;
}

/** What kind of computer it is; of a device, its platform. */
export function ComputerIcon({ type, platform, size = 14 }: ComputerIconProps) {
  return <ComputerGlyph name={computerIconName(type, platform)} size={size} />;
}

/** @param name as `computerIconName` gives it */
export function ComputerGlyph({ name, size }: { name: string; size: number }) {
  // A name without an entry falls back to the desktop glyph. Cloning sets the size on a copy, so
  // the shared element stays unchanged and keeps its other props.
  return cloneElement(ownValue(glyphs, name) ?? <DesktopIcon />, { size });
}
