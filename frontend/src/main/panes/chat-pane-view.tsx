import { observer } from "mobx-react-lite";
import { useLayoutEffect, useRef } from "react";
import styled from "styled-components";
import { followStrayLetters } from "../../components/field/use-stray-letters.ts";
import { onDemand } from "../../components/on-demand.tsx";
import {
  ResizableContainer,
  type ResizableContainerHandle,
} from "../../components/resizable/resizable-container.tsx";
import { runtime } from "../../runtime.ts";
import { ChatPaneHeader } from "../../thread/pane/chat-pane-header.tsx";
import { AccountMenu } from "../sidebar/account-menu.tsx";
import { useFetchAhead } from "../use-fetch-ahead.ts";
import { Layer, LayerStack, TabLayer, TabLayers } from "./tab-layers.tsx";
import { toggleWorkArea } from "./toggle-work-area.ts";
import { useFoldedChat } from "./use-folded-chat.ts";
import { workAreaMinWidth } from "./work-panes.tsx";

const AgentsHome = onDemand(async () => (await import("./agents-home.tsx")).AgentsHome);
const SplitResizeSync = onDemand(
  async () => (await import("./split-resize-sync.tsx")).SplitResizeSync,
  () => true,
);

/** A pane that is dragged narrower than this gives its room to the other. */
const collapseWidth = 240;

function prepareViews() {
  import("./prepare-views.ts").then(({ prepareViews }) => prepareViews()).catch(() => {});
}

const dividerMarker = { "data-chat-work-divider": "true" } as object;

const spaceSwitcher = <AccountMenu />;

const Column = styled.div`
  display: flex;
  flex-direction: column;
  height: 100%;
`;

/** The column of the conversation. Its right edge is the divider, while the work area shows. */
export const ChatPaneView = observer(function ChatPaneView() {
  const { panes } = runtime;
  const { visible, maximized, layoutAnimated } = panes.work;
  const divider = useRef<ResizableContainerHandle>(null);
  // Before the work area tells of a view that has the keyboard.
  useLayoutEffect(followStrayLetters, []);
  useFoldedChat(maximized);
  return (
    <ResizableContainer
      ref={divider}
      storageKey="chat-pane"
      defaultSize={460}
      minSize={320}
      maxSize={Infinity}
      peerMinSize={workAreaMinWidth}
      fillsParent={!visible}
      disabled={!visible}
      collapsed={maximized}
      animated={layoutAnimated}
      collapseAt={collapseWidth}
      onCollapse={() => panes.setPaneMaximized("work", true)}
      peerCollapseAt={collapseWidth}
      onPeerCollapse={toggleWorkArea}
      showHandleIndicator={false}
      handleOffsetPx={1}
      dragHandleProps={dividerMarker}
    >
      <ChatColumn />
      {/* Elsewhere all lies in the page. */}
      {window.tovane?.overlay && <SplitResizeSync dragRef={divider} />}
    </ResizableContainer>
  );
});

const ChatColumn = observer(function ChatColumn() {
  const { frame, panes, session } = runtime;
  const isUser = session.isLoggedInAsUser;
  const { draft, homeOpen, shownTab, tabs } = panes.chat;
  const activate = () => panes.setActivePane("chat");
  useFetchAhead(prepareViews);
  return (
    <Column
      data-chat-pane
      data-region="conversation"
      onMouseDownCapture={activate}
      onInputCapture={() => {
        activate();
        frame.uncoverPanes();
      }}
      // A focus from nowhere is not the user's choice: the window is back, or the editor has arrived.
      onFocusCapture={({ relatedTarget }) => relatedTarget && activate()}
    >
      {/* A visitor needs it only to bring the sidebar back. */}
      {(isUser || frame.sidebarToggleVisible) && (
        <ChatPaneHeader spaceSwitcher={isUser && spaceSwitcher} />
      )}
      <LayerStack>
        <TabLayers store={tabs} shownTab={shownTab} />
        {draft && <TabLayer key={draft.id} tab={draft} isShown={!homeOpen} />}
        {homeOpen && (
          <Layer>
            <AgentsHome />
          </Layer>
        )}
      </LayerStack>
    </Column>
  );
});
