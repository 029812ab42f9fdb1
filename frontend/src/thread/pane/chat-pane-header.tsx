import { t } from "@lingui/core/macro";
import { ArrowLeftIcon } from "@phosphor-icons/react/ArrowLeft";
import { ChatCircleIcon } from "@phosphor-icons/react/ChatCircle";
import { SidebarSimpleIcon } from "@phosphor-icons/react/SidebarSimple";
import { observer } from "mobx-react-lite";
import type { ReactNode } from "react";
import styled, { css } from "styled-components";
import { threadTabConfig } from "#shared/runtime/conversation/thread/tab/thread-tab-config.ts";
import { AgentChannelAvatar } from "../../components/avatar/agent-channel-avatar.tsx";
import { PlainButton } from "../../components/button/button.tsx";
import { ChromeIconButton } from "../../components/button/chrome-icon-button.tsx";
import { BrandMark } from "../../components/icon/brand-mark.tsx";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing, titleStripHeight } from "../../components/tokens/sizes.ts";
import { OverlayTooltip } from "../../components/tooltip/overlay-tooltip.tsx";
import { actAsTitleBar } from "../../components/window-controls/title-bar.ts";
import { runtime } from "../../runtime.ts";

/** Of the button that the window floats at its top right corner while the work area is hidden. */
const floatingButtonPx = 30;

const Bar = styled.div`
  display: flex;
  flex: none;
  align-items: center;
  height: ${titleStripHeight}px;
  padding: 0 ${spacing.md}px;
  font-size: ${fontSizes.body}px;
  -webkit-app-region: drag;

  button {
    -webkit-app-region: no-drag;
  }

  @media (max-width: 768px) {
    height: calc(44px + env(safe-area-inset-top));
    padding-top: env(safe-area-inset-top);
  }
`;

/** Web pages lie above the document, and would not move along with an animation. */
const Gap = styled.div<{ $isAnimated: boolean }>`
  flex: none;
  ${({ $isAnimated }) => $isAnimated && "transition: width 0.16s;"}
`;

const SidebarGroup = styled.div`
  display: flex;
  flex: none;
  gap: ${spacing.xs}px;
  width: 66px;
  transition: opacity 0.12s, width 0.12s, visibility 0.12s;

  &[inert] {
    visibility: hidden;
    width: 0;
    opacity: 0;
  }
`;

const identity = css`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
  min-width: 0;
  height: 32px;
  margin-right: auto;
  padding: 0 ${spacing.md}px 0 ${spacing.field}px;
  color: var(--text-primary);
  font-weight: 500;

  > :first-child {
    flex: none;
  }
`;

const Name = styled.div`
  ${identity}
`;

const ProfileButton = styled.button`
  ${identity}
  border: 0;
  background: none;
  ${smoothCorners("var(--radius-md)")}

  &:is(:hover, :focus-visible) {
    background: var(--bg-hover);
  }
`;

const Title = styled.span`
  ${oneLine}
`;

/** The bar above the chat column: it names what that shows, and is a title bar of the window. */
export const ChatPaneHeader = observer(function ChatPaneHeader(props: {
  spaceSwitcher: ReactNode;
}) {
  const { frame, panes } = runtime;
  const parent = panes.chat.parentConversation;
  const isAnimated = !panes.hasWebContentInAnyPane;
  const roomLeft = frame.sidebarColumnVisible ? 0 : "var(--window-controls-left)";
  const roomRight = `calc(${floatingButtonPx}px + var(--window-controls-right))`;
  return (
    <Bar data-chat-pane-header onDoubleClick={actAsTitleBar}>
      <Gap $isAnimated={isAnimated} style={{ width: roomLeft }} />
      <SidebarGroup inert={!frame.sidebarToggleVisible}>
        {frame.sidebarToggleVisible && props.spaceSwitcher}
        <OverlayTooltip text={t`Show sidebar`} shortcut="mod+e" side="bottom">
          <ChromeIconButton aria-label={t`Show sidebar`} onClick={() => frame.showSidebar()}>
            <SidebarSimpleIcon />
          </ChromeIconButton>
        </OverlayTooltip>
      </SidebarGroup>
      {parent && (
        <PlainButton
          left={<ArrowLeftIcon size={14} />}
          onClick={() => panes.chat.open(threadTabConfig(parent.threadId))}
        >
          {parent.label}
        </PlainButton>
      )}
      <Identity />
      {!panes.work.visible && <Gap $isAnimated={isAnimated} style={{ width: roomRight }} />}
    </Bar>
  );
});

const Identity = observer(function Identity() {
  const {
    homeOpen,
    headerAgent: agent,
    headerLeading,
    headerTitle,
    isMainConversation,
  } = runtime.panes.chat;
  const text = homeOpen ? t`Home` : headerTitle;
  const title = <Title title={text}>{text}</Title>;
  if (!agent || !headerLeading) {
    return (
      <Name>
        {homeOpen || isMainConversation ? <BrandMark size={16} /> : <ChatCircleIcon size={16} />}
        {title}
      </Name>
    );
  }
  const { name } = agent;
  return (
    <ProfileButton
      type="button"
      aria-label={t`Open ${name}'s profile`}
      onClick={() => runtime.agents.openProfile(agent.id)}
    >
      <AgentChannelAvatar leading={headerLeading} agent={agent} size={26} />
      {title}
    </ProfileButton>
  );
});
