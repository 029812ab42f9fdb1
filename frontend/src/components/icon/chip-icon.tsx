/*
 * Maps names kept in data to glyphs, and draws one at the size asked for. The elements are created
 * once, when the module loads, and shared by all uses, so the table holds only what is fixed for a
 * glyph, such as the filled weight of "sparkle", "detective" and "lightning"; the size is handed
 * over at each drawing. The names of `linkGlyphs` are spread in first, so an entry here with the
 * same name replaces the one from there.
 */
import { ArrowsClockwiseIcon } from "@phosphor-icons/react/ArrowsClockwise";
import { ArrowsOutSimpleIcon } from "@phosphor-icons/react/ArrowsOutSimple";
import { BookmarkSimpleIcon } from "@phosphor-icons/react/BookmarkSimple";
import { BookOpenIcon } from "@phosphor-icons/react/BookOpen";
import { BugIcon } from "@phosphor-icons/react/Bug";
import { ChatsCircleIcon } from "@phosphor-icons/react/ChatsCircle";
import { CircleHalfIcon } from "@phosphor-icons/react/CircleHalf";
import { CopyIcon } from "@phosphor-icons/react/Copy";
import { CreditCardIcon } from "@phosphor-icons/react/CreditCard";
import { DesktopIcon } from "@phosphor-icons/react/Desktop";
import { DetectiveIcon } from "@phosphor-icons/react/Detective";
import { GitBranchIcon } from "@phosphor-icons/react/GitBranch";
import { HardDrivesIcon } from "@phosphor-icons/react/HardDrives";
import { KeyboardIcon } from "@phosphor-icons/react/Keyboard";
import { LifebuoyIcon } from "@phosphor-icons/react/Lifebuoy";
import { LightningIcon } from "@phosphor-icons/react/Lightning";
import { LockIcon } from "@phosphor-icons/react/Lock";
import { MagnifyingGlassIcon } from "@phosphor-icons/react/MagnifyingGlass";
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
import { drawGlyph, linkGlyphs } from "./link-glyphs.tsx";
import { PlugIcon } from "./plug-icon.tsx";

/** The glyphs that records name: entries of menus, linked items, rows of lists. */
const glyphs = {
  ...linkGlyphs,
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
  lock: <LockIcon />,
  "bookmark-simple": <BookmarkSimpleIcon />,
  detective: <DetectiveIcon weight="fill" />,
  "terminal-window": <TerminalIcon />,
  robot: <RobotIcon />,
  keyboard: <KeyboardIcon />,
  lifebuoy: <LifebuoyIcon />,
  warning: <WarningIcon />,
  lightning: <LightningIcon weight="fill" />,
  plug: <PlugIcon />,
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

/**
 * Holds the names from `linkGlyphs` as well as those added here. It is computed from the table, so
 * a new glyph needs no second entry, while renaming a key changes what records must hold to find
 * it.
 */
export const chipIconNames = Object.keys(glyphs);

/**
 * The name is any string and not a key of the table, since it comes from data: the compiler won't
 * report a misspelt one.
 */
export function ChipIcon({ name, size = 14 }: { name: string; size?: number }) {
  // Lookup and sizing are both left to `drawGlyph`, which therefore also decides what appears for
  // a name that isn't in the table.
  return drawGlyph(glyphs, name, size);
}
