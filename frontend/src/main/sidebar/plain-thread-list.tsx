/*
 * Draws the navigation list of threads from the families that the runtime holds: a heading with a
 * button for a new conversation, then one list for each agent with its main thread at the top. The
 * outer component keeps a single clock value and hands it to the rows, so that their ages are
 * measured from the same moment. Each row reads the agent, the open pane and the unread state from
 * the runtime itself, and sends clicks and menu choices back to it.
 */
import { t } from "@lingui/core/macro";
import { DotsThreeIcon } from "@phosphor-icons/react/DotsThree";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import styled from "styled-components";
import { relativeAgeLabel } from "#shared/runtime/thread/list/relative-age.ts";
import type { ThreadListItem } from "#shared/runtime/thread/list/thread-list-item.ts";
import { threadTabConfig } from "#shared/runtime/thread/tab/thread-tab.ts";
import { Avatar } from "../../components/avatar/avatar.tsx";
import { ChromeIconButton } from "../../components/button/chrome-icon-button.tsx";
import { StatusDot } from "../../components/icon/status-dot.tsx";
import {
  BrowserDropdownMenu,
  BrowserDropdownMenuContent,
  BrowserDropdownMenuTrigger,
} from "../../components/menu/browser-dropdown-menu.tsx";
import { BrowserMenuItem, BrowserMenuSeparator } from "../../components/menu/menu-elements.tsx";
import { sidebarPillGutter } from "../../components/tokens/sidebar-metrics.ts";
import { fontSizes } from "../../components/tokens/sizes.ts";
import { runtime } from "../../runtime.ts";
import { Choice, Heading, Name, Row } from "./plain-rows.ts";

/**
 * Shared by the avatar and by the blank that replaces it, so that titles with and without a
 * picture start at the same place.
 */
const avatarSize = 18;

const Threads = styled.nav`
  padding: 0 ${sidebarPillGutter}px;

  ul {
    padding: 0;
    list-style: none;
  }
`;

/**
 * Takes the avatar's place in a row without an agent. Without "flex: none" a long title could
 * squeeze it.
 */
const Indent = styled.span`
  flex: none;
  width: ${avatarSize}px;
`;

/**
 * The auto margin takes up what free space is left before the age.
 */
const Age = styled.span`
  margin-left: auto;
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;
`;

const Mark = styled.span`
  display: flex;
`;

/** Each agent, which stands for its main thread, and below it its other threads. */
export const PlainThreadList = observer(function PlainThreadList() {
  const { families } = runtime.thread.list;
  // Stands above the early return because hooks must run in the same order at every render, also
  // while the list is empty.
  const now = useMinute();
  const [first] = families;
  // With no families nothing is drawn, not even the heading: its button runs its action on the
  // main thread of the first family and needs one to exist.
  if (!first) return null;
  return (
    <Threads aria-label={t`Threads`}>
      <Heading>
        {t`Threads`}
        <ChromeIconButton
          $size={28}
          aria-label={t`New conversation`}
          onClick={() => runtime.thread.runContextMenuAction(first.main, "new-agent-conversation")}
        >
          <PlusIcon />
        </ChromeIconButton>
      </Heading>
      {families.map(({ agentId, agentTitle, main, children }) => (
        <ul key={agentId} aria-label={agentTitle}>
          {[main, ...children].map((item) => (
            <ThreadRow key={item.id} item={item} now={now} />
          ))}
        </ul>
      ))}
    </Threads>
  );
});

const ThreadRow = observer(function ThreadRow({
  item,
  now,
}: {
  item: ThreadListItem;
  /**
   * Milliseconds since the epoch, as Date.now() gives them.
   */
  now: number;
}) {
  const { agents, panes, thread, unread } = runtime;
  // Only a main thread looks up its agent. The null of the others also selects the blank instead
  // of the avatar below.
  const agent = item.isMain ? agents.agentById(item.agentId) : null;
  // An agent's name wins over the thread's title. The title is tested with "||", so that an empty
  // string becomes "Untitled" too.
  const title = agent?.name ?? (item.title || t`Untitled`);
  const isOpen = panes.chat.threadId === item.id;
  const isStreaming = item.status === "streaming";
  // The thread on screen never counts as unread. A thread can be streaming and unread at once, and
  // then the label of its mark says "Unread".
  const isUnread = !isOpen && unread.isUnread(item.id, item.lastMessageAt);
  const open = () => panes.navigation.openResource({ config: threadTabConfig(item.id, title) });

  return (
    <Row data-open={isOpen || undefined}>
      <Choice type="button" aria-current={isOpen} onClick={open}>
        {agent ? <Avatar {...agent} size={avatarSize} /> : <Indent />}
        <Name>{title}</Name>
        <Age>{relativeAgeLabel(item.lastMessageAt, now)}</Age>
        {(isStreaming || isUnread) && (
          <Mark role="img" aria-label={isUnread ? t`Unread` : t`Working`}>
            <StatusDot isStreaming={isStreaming} isUnread={isUnread} />
          </Mark>
        )}
      </Choice>
      <BrowserDropdownMenu width={200}>
        <BrowserDropdownMenuTrigger>
          <ChromeIconButton $size={28} aria-label={t`Thread options`}>
            <DotsThreeIcon weight="bold" />
          </ChromeIconButton>
        </BrowserDropdownMenuTrigger>
        <BrowserDropdownMenuContent>
          {thread.contextMenuItems(item).map((entry) =>
            entry.type === "separator" ? (
              <BrowserMenuSeparator key="separator" />
            ) : (
              <BrowserMenuItem
                key={entry.id}
                danger={entry.destructive}
                onSelect={() => thread.runContextMenuAction(item, entry.id)}
              >
                {entry.label}
              </BrowserMenuItem>
            ),
          )}
        </BrowserDropdownMenuContent>
      </BrowserDropdownMenu>
    </Row>
  );
});

/** The time, renewed once a minute. */
function useMinute(): number {
  // Passed as a function, so that React calls it for the first render only.
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    // Counts from the mount and not from the full minute: mounted at 12:00:40, the value changes
    // at 12:01:40, so an age can lag by up to a minute.
    const timer = setInterval(() => setNow(Date.now()), 60_000);
    // Without this the timer would go on setting state after the list is gone.
    return () => clearInterval(timer);
  }, []);
  return now;
}
