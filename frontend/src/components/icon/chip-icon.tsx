import { ArrowsClockwiseIcon } from "@phosphor-icons/react/dist/csr/ArrowsClockwise";
import { BookmarkSimpleIcon } from "@phosphor-icons/react/dist/csr/BookmarkSimple";
import { BookOpenIcon } from "@phosphor-icons/react/dist/csr/BookOpen";
import { BrainIcon } from "@phosphor-icons/react/dist/csr/Brain";
import { BrowserIcon } from "@phosphor-icons/react/dist/csr/Browser";
import { ChatCircleIcon } from "@phosphor-icons/react/dist/csr/ChatCircle";
import { ChatsCircleIcon } from "@phosphor-icons/react/dist/csr/ChatsCircle";
import { CircleHalfIcon } from "@phosphor-icons/react/dist/csr/CircleHalf";
import { ClockIcon } from "@phosphor-icons/react/dist/csr/Clock";
import { CopyIcon } from "@phosphor-icons/react/dist/csr/Copy";
import { CreditCardIcon } from "@phosphor-icons/react/dist/csr/CreditCard";
import { DesktopIcon } from "@phosphor-icons/react/dist/csr/Desktop";
import { DetectiveIcon } from "@phosphor-icons/react/dist/csr/Detective";
import { FileIcon } from "@phosphor-icons/react/dist/csr/File";
import { FolderIcon } from "@phosphor-icons/react/dist/csr/Folder";
import { FolderLockIcon } from "@phosphor-icons/react/dist/csr/FolderLock";
import { GearIcon } from "@phosphor-icons/react/dist/csr/Gear";
import { GitBranchIcon } from "@phosphor-icons/react/dist/csr/GitBranch";
import { GlobeIcon } from "@phosphor-icons/react/dist/csr/Globe";
import { HardDrivesIcon } from "@phosphor-icons/react/dist/csr/HardDrives";
import { KeyIcon } from "@phosphor-icons/react/dist/csr/Key";
import { KeyboardIcon } from "@phosphor-icons/react/dist/csr/Keyboard";
import { LifebuoyIcon } from "@phosphor-icons/react/dist/csr/Lifebuoy";
import { LightningIcon } from "@phosphor-icons/react/dist/csr/Lightning";
import { LockIcon } from "@phosphor-icons/react/dist/csr/Lock";
import { MagnifyingGlassIcon } from "@phosphor-icons/react/dist/csr/MagnifyingGlass";
import { PackageIcon } from "@phosphor-icons/react/dist/csr/Package";
import { PaperclipIcon } from "@phosphor-icons/react/dist/csr/Paperclip";
import { PlusIcon } from "@phosphor-icons/react/dist/csr/Plus";
import { RobotIcon } from "@phosphor-icons/react/dist/csr/Robot";
import { SparkleIcon } from "@phosphor-icons/react/dist/csr/Sparkle";
import { TerminalIcon } from "@phosphor-icons/react/dist/csr/Terminal";
import { TranslateIcon } from "@phosphor-icons/react/dist/csr/Translate";
import { UserSwitchIcon } from "@phosphor-icons/react/dist/csr/UserSwitch";
import { WarningIcon } from "@phosphor-icons/react/dist/csr/Warning";
import { XIcon } from "@phosphor-icons/react/dist/csr/X";
import type { IconWeight } from "@phosphor-icons/react/dist/lib/types";
import type { ComponentType } from "react";
import { BrandMark } from "./brand-mark.tsx";
import { PlugIcon } from "./plug-icon.tsx";

type Glyph = ComponentType<{ size: number; weight?: IconWeight }>;

/** The glyphs that records name: entries of menus, linked items, rows of lists. */
const glyphs: Record<string, [Glyph, IconWeight?]> = {
  file: [FileIcon],
  folder: [FolderIcon, "fill"],
  package: [PackageIcon, "fill"],
  "chat-circle": [ChatCircleIcon],
  "chats-circle": [ChatsCircleIcon],
  "git-branch": [GitBranchIcon],
  "hard-drives": [HardDrivesIcon],
  sparkle: [SparkleIcon, "fill"],
  plus: [PlusIcon],
  paperclip: [PaperclipIcon],
  "magnifying-glass": [MagnifyingGlassIcon],
  gear: [GearIcon],
  lock: [LockIcon],
  key: [KeyIcon, "fill"],
  "folder-lock": [FolderLockIcon, "fill"],
  globe: [GlobeIcon],
  browser: [BrowserIcon],
  brand: [BrandMark],
  "bookmark-simple": [BookmarkSimpleIcon],
  detective: [DetectiveIcon, "fill"],
  terminal: [TerminalIcon],
  "terminal-window": [TerminalIcon],
  brain: [BrainIcon, "fill"],
  robot: [RobotIcon],
  keyboard: [KeyboardIcon],
  lifebuoy: [LifebuoyIcon],
  warning: [WarningIcon],
  lightning: [LightningIcon, "fill"],
  plug: [PlugIcon],
  clock: [ClockIcon, "bold"],
  "book-open": [BookOpenIcon],
  "user-switch": [UserSwitchIcon],
  desktop: [DesktopIcon],
  copy: [CopyIcon],
  x: [XIcon],
  translate: [TranslateIcon],
  "arrows-clockwise": [ArrowsClockwiseIcon],
  "circle-half": [CircleHalfIcon],
  "credit-card": [CreditCardIcon],
};

/** Draws the glyph of a name; one that is not known is a file. */
export function ChipIcon({ name, size = 14 }: { name: string; size?: number }) {
  const known = Object.hasOwn(glyphs, name) ? glyphs[name] : undefined;
  const [Glyph, weight] = known ?? [FileIcon];
  return <Glyph size={size} weight={weight} />;
}
