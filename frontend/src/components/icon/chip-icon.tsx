import { ArrowsClockwiseIcon } from "@phosphor-icons/react/ArrowsClockwise";
import { ArrowsOutSimpleIcon } from "@phosphor-icons/react/ArrowsOutSimple";
import { BookmarkSimpleIcon } from "@phosphor-icons/react/BookmarkSimple";
import { BookOpenIcon } from "@phosphor-icons/react/BookOpen";
import { BrainIcon } from "@phosphor-icons/react/Brain";
import { BrowserIcon } from "@phosphor-icons/react/Browser";
import { BugIcon } from "@phosphor-icons/react/Bug";
import { ChatCircleIcon } from "@phosphor-icons/react/ChatCircle";
import { ChatsCircleIcon } from "@phosphor-icons/react/ChatsCircle";
import { CircleHalfIcon } from "@phosphor-icons/react/CircleHalf";
import { ClockIcon } from "@phosphor-icons/react/Clock";
import { CopyIcon } from "@phosphor-icons/react/Copy";
import { CreditCardIcon } from "@phosphor-icons/react/CreditCard";
import { DesktopIcon } from "@phosphor-icons/react/Desktop";
import { DetectiveIcon } from "@phosphor-icons/react/Detective";
import { FileIcon } from "@phosphor-icons/react/File";
import { FolderIcon } from "@phosphor-icons/react/Folder";
import { FolderLockIcon } from "@phosphor-icons/react/FolderLock";
import { GearIcon } from "@phosphor-icons/react/Gear";
import { GitBranchIcon } from "@phosphor-icons/react/GitBranch";
import { GlobeIcon } from "@phosphor-icons/react/Globe";
import { HardDrivesIcon } from "@phosphor-icons/react/HardDrives";
import { KeyIcon } from "@phosphor-icons/react/Key";
import { KeyboardIcon } from "@phosphor-icons/react/Keyboard";
import { LifebuoyIcon } from "@phosphor-icons/react/Lifebuoy";
import { LightningIcon } from "@phosphor-icons/react/Lightning";
import { LockIcon } from "@phosphor-icons/react/Lock";
import { MagnifyingGlassIcon } from "@phosphor-icons/react/MagnifyingGlass";
import { PackageIcon } from "@phosphor-icons/react/Package";
import { PaperclipIcon } from "@phosphor-icons/react/Paperclip";
import { PlayIcon } from "@phosphor-icons/react/Play";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { RobotIcon } from "@phosphor-icons/react/Robot";
import { ShieldIcon } from "@phosphor-icons/react/Shield";
import { SignOutIcon } from "@phosphor-icons/react/SignOut";
import { SparkleIcon } from "@phosphor-icons/react/Sparkle";
import { StopIcon } from "@phosphor-icons/react/Stop";
import { TerminalIcon } from "@phosphor-icons/react/Terminal";
import { TranslateIcon } from "@phosphor-icons/react/Translate";
import { UserSwitchIcon } from "@phosphor-icons/react/UserSwitch";
import { WarningIcon } from "@phosphor-icons/react/Warning";
import { XIcon } from "@phosphor-icons/react/X";
import { cloneElement, type ReactElement } from "react";
import { ownValue } from "#shared/json.ts";
import { BrandMark } from "./brand-mark.tsx";
import { PlugIcon } from "./plug-icon.tsx";

/** The glyphs that records name: entries of menus, linked items, rows of lists. */
const glyphs: Record<string, ReactElement<{ size?: number }>> = {
  file: <FileIcon />,
  folder: <FolderIcon weight="fill" />,
  package: <PackageIcon weight="fill" />,
  "chat-circle": <ChatCircleIcon />,
  "chats-circle": <ChatsCircleIcon />,
  "git-branch": <GitBranchIcon />,
  "hard-drives": <HardDrivesIcon />,
  stop: <StopIcon />,
  shield: <ShieldIcon />,
  bug: <BugIcon />,
  sparkle: <SparkleIcon weight="fill" />,
  play: <PlayIcon />,
  plus: <PlusIcon />,
  paperclip: <PaperclipIcon />,
  "magnifying-glass": <MagnifyingGlassIcon />,
  gear: <GearIcon />,
  lock: <LockIcon />,
  key: <KeyIcon weight="fill" />,
  "folder-lock": <FolderLockIcon weight="fill" />,
  globe: <GlobeIcon />,
  browser: <BrowserIcon />,
  brand: <BrandMark />,
  "bookmark-simple": <BookmarkSimpleIcon />,
  detective: <DetectiveIcon weight="fill" />,
  terminal: <TerminalIcon />,
  "terminal-window": <TerminalIcon />,
  brain: <BrainIcon weight="fill" />,
  robot: <RobotIcon />,
  keyboard: <KeyboardIcon />,
  lifebuoy: <LifebuoyIcon />,
  warning: <WarningIcon />,
  lightning: <LightningIcon weight="fill" />,
  plug: <PlugIcon />,
  clock: <ClockIcon weight="bold" />,
  "book-open": <BookOpenIcon />,
  "user-switch": <UserSwitchIcon />,
  "sign-out": <SignOutIcon />,
  desktop: <DesktopIcon />,
  copy: <CopyIcon />,
  x: <XIcon />,
  translate: <TranslateIcon />,
  "arrows-clockwise": <ArrowsClockwiseIcon />,
  "arrows-out-simple": <ArrowsOutSimpleIcon />,
  "circle-half": <CircleHalfIcon />,
  "credit-card": <CreditCardIcon />,
};

export const chipIconNames = Object.keys(glyphs);

/** Draws the glyph of a name; one that is not known is a file. */
export function ChipIcon({ name, size = 14 }: { name: string; size?: number }) {
  return cloneElement(ownValue(glyphs, name) ?? <FileIcon />, { size });
}
