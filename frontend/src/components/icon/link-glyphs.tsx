/*
 * Keeps ready-made icon elements under their names and draws one at a wanted size. The table is
 * passed to the drawing function as an argument, so a caller with a larger table gets the same
 * lookup and the same fallback.
 */
import { BrainIcon } from "@phosphor-icons/react/Brain";
import { BrowserIcon } from "@phosphor-icons/react/Browser";
import { ChatCircleIcon } from "@phosphor-icons/react/ChatCircle";
import { ClockIcon } from "@phosphor-icons/react/Clock";
import { FileIcon } from "@phosphor-icons/react/File";
import { FolderIcon } from "@phosphor-icons/react/Folder";
import { FolderLockIcon } from "@phosphor-icons/react/FolderLock";
import { GearIcon } from "@phosphor-icons/react/Gear";
import { GlobeIcon } from "@phosphor-icons/react/Globe";
import { KeyIcon } from "@phosphor-icons/react/Key";
import { PackageIcon } from "@phosphor-icons/react/Package";
import { TerminalIcon } from "@phosphor-icons/react/Terminal";
import { cloneElement, type ReactElement } from "react";
import { ownValue } from "#shared/json.ts";
import { BrandMark } from "./brand-mark.tsx";

/**
 * The elements must accept a size, since that is the one property set when they are drawn.
 */
type Glyphs = Record<string, ReactElement<{ size?: number }>>;

/** The glyphs that links name. Menus and lists name many more, which come with these. */
export const linkGlyphs: Glyphs = {
  file: <FileIcon />,
  folder: <FolderIcon weight="fill" />,
  package: <PackageIcon weight="fill" />,
  "chat-circle": <ChatCircleIcon />,
  gear: <GearIcon />,
  key: <KeyIcon weight="fill" />,
  "folder-lock": <FolderLockIcon weight="fill" />,
  globe: <GlobeIcon />,
  browser: <BrowserIcon />,
  brand: <BrandMark />,
  terminal: <TerminalIcon />,
  brain: <BrainIcon weight="fill" />,
  clock: <ClockIcon weight="bold" />,
};

/** Draws the glyph of a name; one that is not known is a file. */
export function drawGlyph(glyphs: Glyphs, name: string, size: number) {
  // The elements are shared by all who draw them; cloning sets the size on a copy and keeps other
  // properties, such as the weight.
  return cloneElement(ownValue(glyphs, name) ?? <FileIcon />, { size });
}
