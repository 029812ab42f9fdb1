/*
 * Draws one chat of the sidebar list in one of two forms: a button within a context menu, or a
 * rename field while the frame says this thread is being edited. What is shared by all rows, such
 * as the edited thread, the shown thread and the clock, is read through `narrowed` as an answer
 * about this row alone. Dragging is left to `startPinSort`, which finds the rows by `data-pin-id`
 * and sets attributes that the styles here answer to.
 */
import { t } from "@lingui/core/macro";
import { PushPinIcon } from "@phosphor-icons/react/PushPin";
import { observer } from "mobx-react-lite";
import { type ComponentProps, useLayoutEffect, useRef } from "react";
import styled from "styled-components";
import { relativeAgeLabel } from "#shared/locale/relative-age.ts";
import type { AgentView } from "#shared/runtime/conversation/agents/agent-view.ts";
import type { ThreadListItem } from "#shared/runtime/conversation/thread/list/thread-list-item.ts";
import { threadLeading } from "#shared/runtime/conversation/thread/thread-leading.ts";
import { shownThreadTitle } from "#shared/runtime/conversation/thread/thread-title.ts";
import { isFocusNowhere } from "#shared/runtime/ground/page/focus.ts";
import { narrowed } from "#shared/runtime/ground/stores/narrowed.ts";
import { AgentChannelAvatar } from "../../../components/avatar/agent-channel-avatar.tsx";
import { nowByTheMinute } from "../../../components/minute-clock.ts";
import { fontSizes, spacing } from "../../../components/tokens/sizes.ts";
import { OverlayTooltip } from "../../../components/tooltip/overlay-tooltip.tsx";
import { useFocusNeighbor } from "../../../components/use-focus-neighbor.ts";
import { runtime } from "../../../runtime.ts";
import { ThreadContextMenu } from "../thread-context-menu.tsx";
import {
  leadingSize,
  RowButton,
  RowSubtitle,
  RowText,
  RowTitle,
  rowHeight,
} from "../two-line-row.ts";
import { startPinSort } from "./pin-sort.ts";
import { ThreadRenameInput } from "./thread-rename-input.tsx";

/**
 * During a drag the list carries `data-sorting` and the moved row `data-dragged`, both set
 * directly on the elements. The other rows glide aside over 200ms and ignore the pointer. The
 * dragged one is left out of that transition, since it has to keep up with the pointer, and is
 * raised above its neighbours.
 */
const Item = styled.li`
  position: relative;
  height: ${rowHeight}px;

  [data-sorting] > &:not([data-dragged]) {
    pointer-events: none;
    transition: translate 200ms ease;
  }

  &[data-dragged] {
    z-index: 1;
  }

  &[data-dragged] > ${RowButton} {
    background: color-mix(in srgb, var(--accent) 12%, var(--bg-sidebar));
    box-shadow: var(--shadow-sm);
  }

  &[data-menu-open] > ${RowButton}:not([aria-current="true"]) {
    background: var(--bg-hover);
  }
`;

/** Lies over the picture, since a button cannot stand in a button. */
const ProfileButton = styled.button`
  position: absolute;
  top: ${(rowHeight - 2 - leadingSize) / 2}px;
  left: ${spacing.md}px;
  width: ${leadingSize}px;
  height: ${leadingSize}px;
  border: 0;
  border-radius: 50%;
  background: transparent;
  transition: box-shadow 150ms;

  &:is(:hover, :focus-visible) {
    box-shadow: 0 0 0 2px var(--border-visible);
  }
`;

/**
 * The two lines have fixed heights, so the age or the dot stays in the upper one when no pin
 * stands below it.
 */
const Marks = styled.span`
  display: grid;
  flex: none;
  grid-template-rows: 20px 17px;
  place-items: center end;
  color: var(--text-muted);
  font-size: ${fontSizes.small - 1}px;
`;

/**
 * Forced colours would replace the background, which is all there is to see of the dot, so it opts
 * out of them.
 */
const UnreadDot = styled.span`
  width: 7px;
  height: 7px;
  margin: 0 2px;
  border-radius: 50%;
  forced-color-adjust: none;
  background: var(--blue);
`;

interface ChatRowProps {
  node: ThreadListItem;
  agent: AgentView;
  /**
   * Null if the chat is not pinned.
   */
  pinId: string | null;
}

export const ChatRow = observer(function ChatRow({ node, agent, pinId }: ChatRowProps) {
  const { agents, frame, panes } = runtime;
  const { id, isMain, lastMessageAt } = node;
  const isEditing = narrowed(() => frame.editingThreadId === id);
  const isUnread = narrowed(() => showsUnread(node));
  // The clock moves on for every row, but a row has something new to draw only when its own label
  // changes.
  const age = narrowed(() => relativeAgeLabel(lastMessageAt, nowByTheMinute()));
  const { name } = agent;
  // The main chat goes by its agent's name, whatever title it has. Another chat falls back to that
  // name if it has no title to show.
  const title = (!isMain && shownThreadTitle(node.title)) || name;
  const picture = (
    <AgentChannelAvatar leading={threadLeading(isMain, node.messagingProvider)} agent={agent} />
  );
  // Complements the title: the main chat already bears the agent's name, so it shows the
  // description here, while other chats name their agent.
  const subtitle = <RowSubtitle>{isMain ? agent.description || t`Main chat` : name}</RowSubtitle>;

  const row = useRef<HTMLButtonElement>(null);
  useFocusNeighbor(row, "button");
  useLayoutEffect(() => {
    if (!isEditing) return;
    // The field has gone with the keyboard.
    const goOn = () => isFocusNowhere() && row.current?.focus({ preventScroll: true });
    // This cleanup runs when editing ends, while React is still swapping the field for the button.
    // The microtask waits until `row` holds the new button. If the focus has meanwhile gone
    // elsewhere it stays there, and a row that is gone is passed over.
    return () => queueMicrotask(goOn);
  }, [isEditing]);

  // The row is a `div` here, because a text field cannot stand in a button, and so it drops the
  // button's `type`. This form has neither the context menu nor the drag handler.
  if (isEditing) {
    return (
      <Item>
        <SelectableRow threadId={id} as="div" type={undefined}>
          {picture}
          <RowText>
            <ThreadRenameInput />
            {subtitle}
          </RowText>
        </SelectableRow>
      </Item>
    );
  }

  // The assistant's own chat stays first, pinned or not.
  const sortId = isMain && agent.kind === "space_assistant" ? null : pinId;
  // With a null `sortId` the row gets neither the attribute nor the handler, so it cannot be
  // dragged and is not counted among the places for a drop. The pin mark goes by `pinId` and shows
  // regardless.
  return (
    <ThreadContextMenu node={node}>
      <Item data-pin-id={sortId ?? undefined} onPointerDown={sortId ? startPinSort : undefined}>
        <SelectableRow
          ref={row}
          threadId={id}
          onClick={() => panes.sidebarPins.tabs.home.openThread({ ...node, title })}
        >
          {picture}
          <RowText>
            <RowTitle data-unread={isUnread || undefined}>{title}</RowTitle>
            {subtitle}
          </RowText>
          <Marks>
            {isUnread ? <UnreadDot role="img" aria-label={t`Unread`} /> : <span>{age}</span>}
            {pinId && <PushPinIcon role="img" aria-label={t`Pinned`} size={11} weight="fill" />}
          </Marks>
        </SelectableRow>
        {agent.kind === "custom" && (
          <OverlayTooltip text={t`Agent settings`} side="right">
            <ProfileButton
              type="button"
              aria-label={t`Agent settings for ${name}`}
              onClick={() => agents.openProfile(agent.id)}
            />
          </OverlayTooltip>
        )}
      </Item>
    </ThreadContextMenu>
  );
});

interface SelectableRowProps extends ComponentProps<typeof RowButton> {
  threadId: string;
}

/** Alone follows which thread is shown, so that a switch draws nothing else of the rows again. */
const SelectableRow = observer(function SelectableRow({ threadId, ...props }: SelectableRowProps) {
  const isSelected = narrowed(() => runtime.panes.chat.sidebarActive?.threadId === threadId);
  return <RowButton {...props} aria-current={isSelected} />;
});

/** A thread in view is marked read a moment after each message; its dot would blink. */
function showsUnread({ id, lastMessageAt }: ThreadListItem): boolean {
  const { panes, thread, unread } = runtime;
  // Asked first, so that the tabs are searched only for a thread that is unread.
  if (!unread.isUnread(id, lastMessageAt)) return false;
  return !panes.isTabShown(thread.findThreadTab(id)?.id ?? null);
}
