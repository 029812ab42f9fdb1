/*
 * Chooses between two looks for a conversation. The kind `agent-avatar` gives the agent's avatar
 * alone at full size; any other gives a round mark with a provider's logo or a chat bubble, and a
 * small still avatar at its lower right corner. The inner sizes are shares of `size`, so the whole
 * scales together.
 */
import { ChatCircleIcon } from "@phosphor-icons/react/ChatCircle";
import styled from "styled-components";
import type { AgentView } from "#shared/runtime/conversation/agents/agent-view.ts";
import type { ThreadLeading } from "#shared/runtime/conversation/thread/thread-leading.ts";
import { messagingProviderIcons } from "../icon/messaging-provider-icons.ts";
import { Avatar } from "./avatar.tsx";

const Mark = styled.span`
  position: relative;
  display: grid;
  flex: none;
  place-items: center;
  border-radius: 50%;
  background: var(--fill-subtle);
  color: var(--text-muted);
`;

/**
 * Placed against `Mark`, which is `position: relative`, and 2px beyond its box, so that it
 * overlaps the edge.
 */
const Badge = styled.span`
  position: absolute;
  right: -2px;
  bottom: -2px;
  display: flex;
`;

interface AgentChannelAvatarProps {
  leading: ThreadLeading;
  agent: Pick<AgentView, "name" | "avatarUrl" | "avatarConfig">;
  size?: number;
}

/** Marks a conversation: an agent's main one by its face, any other by where it is held, with the face beside. */
export function AgentChannelAvatar({ leading, agent, size = 40 }: AgentChannelAvatarProps) {
  const { kind, provider } = leading;
  const { name, avatarUrl, avatarConfig } = agent;
  const face = { name, avatarUrl, avatarConfig };
  if (kind === "agent-avatar") return <Avatar {...face} size={size} />;

  // A provider that is missing or has no icon in the table ends in the chat bubble. At the default
  // size of 40 the logo is 22px, the bubble 20px and the face in the badge 17px.
  const Logo = kind === "channel-logo" && provider && messagingProviderIcons[provider];
  return (
    <Mark aria-hidden style={{ width: size, height: size }}>
      {Logo ? (
        <Logo size={Math.round(size * 0.55)} weight="fill" />
      ) : (
        <ChatCircleIcon size={Math.round(size * 0.5)} weight="fill" />
      )}
      <Badge>
        <Avatar {...face} still size={Math.round(size * 0.425)} />
      </Badge>
    </Mark>
  );
}
