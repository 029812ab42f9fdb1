import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useEffect, useRef } from "react";
import styled from "styled-components";
import { SidebarScroller } from "../../../components/list/sidebar-scroller.ts";
import { useRowsInView } from "../../../components/list/use-rows-in-view.ts";
import { runtime } from "../../../runtime.ts";
import { rowHeight } from "../two-line-row.ts";
import { ChatRow } from "./chat-row.tsx";
import { commitRename } from "./thread-rename-input.tsx";

/** The browser would follow a row that moves to the top, and take the reader along. */
const Rows = styled.ul`
  overflow-anchor: none;
  list-style: none;
`;

/** The rows in view stand in ordinary flow, so a row that only changes its place is not drawn again. */
export const ChatList = observer(function ChatList() {
  const { agents, frame, thread } = runtime;
  const { flatChats } = thread.list;
  const scroller = useRef<HTMLDivElement>(null);
  const { start, end } = useRowsInView(scroller, rowHeight);
  const paddingTop = Math.min(start, flatChats.length) * rowHeight;
  const rows = flatChats.slice(start, end);

  // A field that is scrolled away or hidden has been left, though no event says so.
  const isRenameOutOfSight =
    frame.editingThreadId !== null &&
    flatChats.length > 0 &&
    (frame.sidebarCollapsed || !rows.some(({ node }) => node.id === frame.editingThreadId));
  useEffect(() => {
    if (isRenameOutOfSight) commitRename();
  }, [isRenameOutOfSight]);

  return (
    <SidebarScroller ref={scroller}>
      <Rows aria-label={t`Chats`} style={{ height: flatChats.length * rowHeight, paddingTop }}>
        {rows.map(({ node, pinId }) => {
          const agent = agents.agentById(node.agentId);
          return agent && <ChatRow key={node.id} node={node} agent={agent} pinId={pinId} />;
        })}
      </Rows>
    </SidebarScroller>
  );
});
