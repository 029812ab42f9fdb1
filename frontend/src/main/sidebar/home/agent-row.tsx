import { t } from "@lingui/core/macro";
import { memo, type ReactNode } from "react";
import styled from "styled-components";
import type * as Home from "#shared/runtime/sidebar/home-rows.ts";
import { Avatar } from "../../../components/avatar/avatar.tsx";
import { LetterTile } from "../../../components/avatar/letter-tile.tsx";
import { smoothCorners } from "../../../components/tokens/corners.ts";
import { fontSizes } from "../../../components/tokens/sizes.ts";
import { runtime } from "../../../runtime.ts";
import { ThreadContextMenu } from "../thread-context-menu.tsx";
import { leadingSize, RowButton, RowSubtitle, RowText, RowTitle } from "../two-line-row.ts";

const Leading = styled.span`
  position: relative;
  display: flex;
  flex: none;
  justify-content: center;
  width: ${leadingSize}px;
  color: var(--text-muted);
`;

const WorkingDot = styled.span`
  position: absolute;
  right: -1px;
  bottom: -1px;
  width: 12px;
  height: 12px;
  border: 2px solid var(--bg-sidebar);
  border-radius: 50%;
  background: var(--success);
`;

const LowButton = styled(RowButton)`
  height: 36px;
  ${smoothCorners("var(--radius-xl)")}
`;

const Reconnect = styled.span`
  margin-left: auto;
  color: var(--error);
  font-size: ${fontSizes.small}px;
`;

type AgentRowProps = Pick<Home.AgentRow, "agent" | "working" | "selected" | "main">;

/** Takes the fields of its row, since the row itself is made anew whenever any thread changes. */
export const AgentRow = memo(function AgentRow({ agent, working, selected, main }: AgentRowProps) {
  const button = (
    <RowButton
      aria-current={selected}
      onClick={() => runtime.agents.openProfileFullWidth(agent.id)}
    >
      <Leading>
        <Avatar {...agent} size={leadingSize} />
        {working && <WorkingDot role="img" aria-label={t`Working`} />}
      </Leading>
      <RowText>
        <RowTitle>{agent.name}</RowTitle>
        <RowSubtitle>{agent.description}</RowSubtitle>
      </RowText>
    </RowButton>
  );
  return main ? <ThreadContextMenu node={main}>{button}</ThreadContextMenu> : button;
});

export function ConnectionRow({ row }: { row: Home.ConnectionRow }) {
  const { id, name, iconUrl, needsReconnect } = row;
  return (
    <ConnectionButton
      icon={<LetterTile kind="app" seed={id} label={name} src={iconUrl} size={20} />}
      trailing={needsReconnect && <Reconnect>{t`Reconnect`}</Reconnect>}
      onClick={() => runtime.panes.sidebarPins.tabs.home.openConnection(id)}
    >
      {name}
    </ConnectionButton>
  );
}

interface ConnectionButtonProps {
  icon: ReactNode;
  trailing?: ReactNode;
  onClick(): void;
  children: string;
}

export function ConnectionButton({ icon, trailing, onClick, children }: ConnectionButtonProps) {
  return (
    <LowButton onClick={onClick}>
      <Leading>{icon}</Leading>
      <RowTitle>{children}</RowTitle>
      {trailing}
    </LowButton>
  );
}
