/*
 * Draws one agent as a two-line button that opens its profile, with a dot on the avatar while it
 * is working. The component is memoized and observes no store, so it redraws when one of its four
 * props is a different value; a change made inside the same agent object would not show.
 */
import { t } from "@lingui/core/macro";
import { memo, useRef } from "react";
import styled from "styled-components";
import type * as Home from "#shared/runtime/workspace/sidebar/home-rows.ts";
import { Avatar } from "../../../components/avatar/avatar.tsx";
import { useFocusNeighbor } from "../../../components/use-focus-neighbor.ts";
import { runtime } from "../../../runtime.ts";
import { ThreadContextMenu } from "../thread-context-menu.tsx";
import { leadingSize, RowButton, RowSubtitle, RowText, RowTitle } from "../two-line-row.ts";

export const Leading = styled.span`
  position: relative;
  display: flex;
  flex: none;
  justify-content: center;
  width: ${leadingSize}px;
  color: var(--text-muted);
`;

/**
 * The border in the sidebar's colour cuts the dot out of the avatar. In forced-colours mode the
 * browser would replace the background, so the dot opts out to stay visible.
 */
const WorkingDot = styled.span`
  position: absolute;
  right: -1px;
  bottom: -1px;
  width: 12px;
  height: 12px;
  border: 2px solid var(--bg-sidebar);
  border-radius: 50%;
  forced-color-adjust: none;
  background: var(--success);
`;

type AgentRowProps = Pick<Home.AgentRow, "agent" | "working" | "selected" | "main">;

/** Takes the fields of its row, since the row itself is made anew whenever any thread changes. */
export const AgentRow = memo(function AgentRow({ agent, working, selected, main }: AgentRowProps) {
  const row = useRef<HTMLButtonElement>(null);
  useFocusNeighbor(row);
  const button = (
    <RowButton
      ref={row}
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
  // The menu goes around the button, so when main comes or goes the root element changes and React
  // mounts the button anew.
  return main ? <ThreadContextMenu node={main}>{button}</ThreadContextMenu> : button;
});
