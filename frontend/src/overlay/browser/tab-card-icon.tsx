import { ChatCircleIcon } from "@phosphor-icons/react/ChatCircle";
import { GlobeIcon } from "@phosphor-icons/react/Globe";
import styled, { keyframes } from "styled-components";
import type { StaticTabIcon, TabIcon } from "#shared/runtime/ground/icons/tab-icon.ts";
import { Avatar } from "../../components/avatar/avatar.tsx";
import { AppIcon } from "../../components/icon/app-icon.tsx";
import { ChipIcon } from "../../components/icon/chip-icon.tsx";
import { Favicon } from "../../components/icon/favicon.tsx";
import { statusColor } from "../../components/icon/status-dot.tsx";
import { statusDotStyle } from "../../components/tokens/sizes.ts";

/** A card is large enough for a few plain signs; all other tabs have that of a file. */
const glyphNames: Partial<Record<StaticTabIcon, string>> = {
  globe: "globe",
  skill: "brain",
  vault: "lock",
  skills: "brain",
  agent: "robot",
  customize: "plug",
  scheduled: "clock",
  settings: "gear",
  terminal: "terminal",
  "desktop-session": "desktop",
  history: "clock",
  incognito: "detective",
  adblock: "detective",
  audio: "globe",
  muted: "globe",
};

const pulse = keyframes`
  50% { opacity: ${statusDotStyle.pulseOpacity}; }
`;

const Chat = styled(ChatCircleIcon)`
  &[data-streaming] {
    animation: ${pulse} ${statusDotStyle.pulseMs}ms ease-in-out infinite;
  }
`;

/** Stands for a tab of which there is no picture. */
export function TabCardIcon({ icon, size }: { icon: TabIcon; size: number }) {
  switch (icon.kind) {
    case "thread-chat":
      return (
        <Chat
          size={size}
          color={statusColor(icon)}
          data-streaming={icon.isStreaming || undefined}
        />
      );
    case "thread-dot": {
      const width = Math.max(6, Math.round(size / 2));
      const background = statusColor(icon);
      return <span style={{ width, height: width, borderRadius: "50%", background }} />;
    }
    case "favicon":
      return (
        <Favicon
          {...{ url: icon.url, faviconUrl: icon.faviconUrl }}
          {...{ size, fallbackSize: size }}
        />
      );
    case "app": {
      const { appId, appName, iconUrl } = icon;
      return <AppIcon {...{ appId, appName, iconUrl, size }} />;
    }
    case "agent": {
      const { name, avatarUrl, avatarConfig } = icon;
      return <Avatar {...{ name, avatarUrl, avatarConfig, size }} />;
    }
    case "spinner":
      return <GlobeIcon size={size} />;
    case "file":
      return <ChipIcon name={icon.isSkill ? "brain" : "file"} size={size} />;
    case "brand":
      return <ChipIcon name="sparkle" size={size} />;
    case "static":
      return <ChipIcon name={glyphNames[icon.icon] ?? "file"} size={size} />;
  }
}
