/*
 * Picks the picture for a place where a terminal can open. The checks run in order of precedence:
 * an app wins over the kind of place, and a computer over the icon name.
 */
import { FolderIcon } from "@phosphor-icons/react/Folder";
import { GitBranchIcon } from "@phosphor-icons/react/GitBranch";
import { TerminalWindowIcon } from "@phosphor-icons/react/TerminalWindow";
import type { TerminalLocation } from "#shared/runtime/computers/terminal/terminal-locations.ts";
import { AppIcon } from "../../components/icon/app-icon.tsx";
import { ComputerIcon } from "../../components/icon/computer-icon.tsx";

interface LocationIconProps {
  location?: TerminalLocation;
  /** A picture needs more room than a glyph. */
  appSize: number;
  size: number;
}

export function LocationIcon({ location, appSize, size }: LocationIconProps) {
  // Without a place, such as when nothing is selected in the picker, a plain terminal stands in.
  if (!location) return <TerminalWindowIcon size={size} />;
  const { app, computerType, iconName, kind, platform } = location;
  if (app) return <AppIcon {...app} size={appSize} />;
  if (kind === "computer") {
    return <ComputerIcon type={computerType ?? ""} platform={platform ?? ""} size={size} />;
  }
  // Any other icon name, or none at all, ends up as a folder.
  return iconName === "git-branch" ? <GitBranchIcon size={size} /> : <FolderIcon size={size} />;
}
