/*
 * Turns the description of a drive item's icon into an element. `driveItemIcon` decides which kind
 * an item gets, and the switch here only draws that kind, so the choice and the drawing can change
 * apart from each other. Apps are the exception: they go through `renderApp`, which a caller may
 * replace.
 */
import { BrainIcon } from "@phosphor-icons/react/Brain";
import { FileIcon } from "@phosphor-icons/react/File";
import { FolderIcon } from "@phosphor-icons/react/Folder";
import { FolderOpenIcon } from "@phosphor-icons/react/FolderOpen";
import { GitBranchIcon } from "@phosphor-icons/react/GitBranch";
import { PencilIcon } from "@phosphor-icons/react/Pencil";
import { WrenchIcon } from "@phosphor-icons/react/Wrench";
import type { ReactNode } from "react";
import {
  type AppItemIcon,
  type DriveItemLook,
  driveItemIcon,
  type FolderColor,
  type DriveItemIcon as Icon,
} from "#shared/runtime/ground/icons/drive-item-icon.ts";
import { iconColors } from "../tokens/colors.ts";
import { sidebarAppIconSize } from "../tokens/sidebar-metrics.ts";
import { AppIcon } from "./app-icon.tsx";
import { FileTypeImage } from "./file-type-image.tsx";

/**
 * Typed as a full record, so a colour added to `FolderColor` doesn't compile until it has an entry
 * here.
 */
const folderColors: Record<FolderColor, string> = {
  default: iconColors.iconDefault,
  blue: iconColors.blue,
  cyan: iconColors.cyan,
  purple: iconColors.purple,
  white: iconColors.white,
};

interface DriveTypeIconProps {
  icon: Icon;
  size?: number;
  /**
   * Gets only the icon and not the size, so a replacement has to choose its own.
   */
  renderApp?(icon: AppItemIcon): ReactNode;
}

export function DriveTypeIcon({ icon, size = 14, renderApp = drawAppIcon }: DriveTypeIconProps) {
  switch (icon.kind) {
    case "app":
      return renderApp(icon);
    case "brain":
      return <BrainIcon size={size} weight="fill" />;
    case "file":
      return <FileIcon size={size} />;
    case "file-type":
      return <FileTypeImage iconName={icon.iconName} size={size} />;
    case "git-branch":
      return <GitBranchIcon size={size} weight="bold" />;
    case "pencil":
      return <PencilIcon size={size} />;
    case "wrench":
      return <WrenchIcon size={size} weight="bold" />;
    case "folder": {
      // The fallback covers a colour that gets here at run time without being in the type.
      const color = folderColors[icon.color] ?? iconColors.iconDefault;
      // An open folder is filled whatever its `weight` says; that field counts only for a closed
      // one.
      if (icon.isOpen) return <FolderOpenIcon size={size} weight="fill" color={color} />;
      return <FolderIcon size={size} weight={icon.weight} color={color} />;
    }
  }
}

/** The icon of a drive item as lists show it. */
export function DriveItemIcon({ item }: { item: DriveItemLook }) {
  // The 16 applies to glyphs, folders and file types, but not to apps, which `drawAppIcon` draws
  // at `sidebarAppIconSize`.
  return <DriveTypeIcon icon={driveItemIcon(item)} size={16} />;
}

function drawAppIcon({ appId, appName, iconUrl }: AppItemIcon): ReactNode {
  return <AppIcon appId={appId} appName={appName} iconUrl={iconUrl} size={sidebarAppIconSize} />;
}
