/*
 * Draws the icon of a tab from a description whose kind selects the component. The description
 * carries the data, while the caller gives the size, the corner radius and, for tabs with sound, a
 * handler. Most kinds simply pass their fields on; files choose between three looks, and static
 * icons come from a table and can become a button.
 */
import { t } from "@lingui/core/macro";
import { ArticleIcon } from "@phosphor-icons/react/Article";
import { BrainIcon } from "@phosphor-icons/react/Brain";
import { ChatCircleIcon } from "@phosphor-icons/react/ChatCircle";
import { ClockIcon } from "@phosphor-icons/react/Clock";
import { ClockCounterClockwiseIcon } from "@phosphor-icons/react/ClockCounterClockwise";
import { DesktopIcon } from "@phosphor-icons/react/Desktop";
import { DetectiveIcon } from "@phosphor-icons/react/Detective";
import { DownloadSimpleIcon } from "@phosphor-icons/react/DownloadSimple";
import { FileIcon } from "@phosphor-icons/react/File";
import { GearIcon } from "@phosphor-icons/react/Gear";
import { GlobeIcon } from "@phosphor-icons/react/Globe";
import { LockIcon } from "@phosphor-icons/react/Lock";
import { RobotIcon } from "@phosphor-icons/react/Robot";
import { ShieldCheckIcon } from "@phosphor-icons/react/ShieldCheck";
import { SpeakerHighIcon } from "@phosphor-icons/react/SpeakerHigh";
import { SpeakerSlashIcon } from "@phosphor-icons/react/SpeakerSlash";
import { TerminalIcon } from "@phosphor-icons/react/Terminal";
import { cloneElement, type ReactElement } from "react";
import styled from "styled-components";
import type { StaticTabIcon, TabIcon } from "#shared/runtime/ground/icons/tab-icon.ts";
import { Avatar } from "../avatar/avatar.tsx";
import { Spinner } from "../spinner/spinner.tsx";
import { AppIcon } from "./app-icon.tsx";
import { BrandMark } from "./brand-mark.tsx";
import { Favicon } from "./favicon.tsx";
import { FileTypeImage } from "./file-type-image.tsx";
import { PlugIcon } from "./plug-icon.tsx";
import { StatusDot, statusColor } from "./status-dot.tsx";

/**
 * The key type makes the compiler ask for a glyph whenever a static icon is added. The elements
 * are shared and carry no size, which is set on a copy when one is drawn.
 */
const staticGlyphs: Record<StaticTabIcon, ReactElement<{ size?: number }>> = {
  globe: <GlobeIcon />,
  file: <FileIcon />,
  skill: <BrainIcon />,
  vault: <LockIcon />,
  skills: <BrainIcon weight="fill" />,
  agent: <RobotIcon />,
  customize: <PlugIcon />,
  scheduled: <ClockIcon />,
  logs: <ArticleIcon />,
  settings: <GearIcon />,
  terminal: <TerminalIcon />,
  "desktop-session": <DesktopIcon />,
  history: <ClockCounterClockwiseIcon />,
  incognito: <DetectiveIcon weight="fill" />,
  downloads: <DownloadSimpleIcon />,
  adblock: <ShieldCheckIcon />,
  audio: <SpeakerHighIcon />,
  muted: <SpeakerSlashIcon />,
};

const SoundButton = styled.span`
  display: inline-flex;
`;

interface TabIconViewProps {
  icon: TabIcon;
  /** Switches the sound of a tab that plays. */
  onActivate?(): void;
  size?: number;
  radius?: number;
}

/**
 * Each kind returns by itself and there is no default branch, so a new kind needs its own case
 * here.
 */
export function TabIconView({ icon, onActivate, size = 13, radius }: TabIconViewProps) {
  switch (icon.kind) {
    case "spinner":
      return <Spinner size={size} />;
    case "favicon":
      // The fields are named one by one, so the kind and other parts of the description don't
      // reach the component.
      return <Favicon {...{ url: icon.url, faviconUrl: icon.faviconUrl, size, radius }} />;
    case "thread-dot":
      // The dot takes its size from the shared tokens, so the size given here has no effect on it.
      return <StatusDot {...icon} />;
    case "thread-chat":
      // Uses the colours of the dot, so both looks of a thread tell its state alike, though the
      // bubble doesn't pulse.
      return <ChatCircleIcon size={size} color={statusColor(icon)} />;
    case "app": {
      const { appId, appName, iconUrl } = icon;
      return <AppIcon {...{ appId, appName, iconUrl, size, radius }} />;
    }
    case "file": {
      // A skill is tested first, so it shows the brain even when its file also has an icon name.
      if (icon.isSkill) return <BrainIcon size={size} weight="fill" color="var(--blue)" />;
      if (icon.iconName) return <FileTypeImage iconName={icon.iconName} size={size} />;
      // Reached when the description names no icon, or an empty one.
      return <FileIcon size={size} color="var(--blue)" />;
    }
    case "brand":
      return <BrandMark size={size} />;
    case "agent": {
      const { name, avatarUrl, avatarConfig } = icon;
      return <Avatar {...{ name, avatarUrl, avatarConfig, size }} />;
    }
    case "static": {
      const glyph = cloneElement(staticGlyphs[icon.icon], { size });
      // These two are the only static icons that can be pressed. The others ignore the handler
      // even if one is given.
      const isSound = icon.icon === "audio" || icon.icon === "muted";
      // Without a handler the sound icon stays a bare glyph, so no button is announced that would
      // do nothing.
      if (!isSound || !onActivate) return glyph;
      return (
        <SoundButton
          role="button"
          aria-label={icon.icon === "muted" ? t`Unmute tab` : t`Mute tab`}
          onClick={onActivate}
          // Else the press would select or drag the tab.
          onPointerDown={(event) => event.stopPropagation()}
        >
          {glyph}
        </SoundButton>
      );
    }
  }
}
