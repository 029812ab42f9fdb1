import { compareStructural } from "mobx";
import { observer } from "mobx-react-lite";
import type { MouseEvent } from "react";
import styled from "styled-components";
import { narrowed } from "#shared/runtime/narrowed.ts";
import type { Thread } from "#shared/runtime/thread/thread.ts";
import { hasFileEditCardBody } from "#shared/runtime/tool-calls/cards/file-edit-card.ts";
import { ChildThreadToolCallStore } from "#shared/runtime/tool-calls/create-tool-call-store.ts";
import { paintOfToolStore } from "#shared/runtime/tool-calls/tool-body-paint.ts";
import type { ToolCallStore } from "#shared/runtime/tool-calls/tool-call-store.ts";
import { callStateOf } from "#shared/tools/call-state.ts";
import { deepLinkPath } from "#shared/url/build-deep-link.ts";
import { ToolRow } from "../activity/tool-row.tsx";
import { FileEditBody } from "../file-edits/file-edit-body.tsx";
import { fileEditSubtitle } from "../file-edits/file-edit-subtitle.tsx";
import { LiveSessionBody } from "../live-session/live-session-body.tsx";
import { ImageCard } from "./image-card.tsx";
import type { ToolCallRowProps } from "./tool-call-row.tsx";
import { paintedRowParts, type ToolRowParts } from "./tool-row-parts.tsx";
import { useToolImage, useToolStore } from "./use-tool-store.ts";

const ThreadLink = styled.a`
  color: inherit;
  text-decoration: none;

  &:is(:hover, :focus-visible) {
    color: var(--text-primary);
    text-decoration: underline;
    text-underline-offset: 2px;
  }
`;

type LiveToolRowProps = ToolCallRowProps & { store: Thread };

/** A tool call of an open thread. */
export const LiveToolRow = observer(function LiveToolRow(props: LiveToolRowProps) {
  const { tc, store: thread, findMatches } = props;
  const store = useToolStore(thread, tc);
  useToolImage(store);
  return (
    <ToolRow
      tool={tc}
      badgeDisplay={store.badge}
      segmentStreaming={props.segmentStreaming}
      forceExpanded={findMatches.some(({ range }) => range.active)}
      onClick={store.onRowClick}
      onUserExpand={() => thread.display.scroll.unpinFollow()}
      {...paintedRowParts(paintOfToolStore(store), findMatches)}
      {...liveParts(store, props)}
    />
  );
});

/** Pictures, files and screens have limits of their own, so the row does not make them scroll. */
function liveParts(store: ToolCallStore, props: LiveToolRowProps): ToolRowParts {
  if (store instanceof ChildThreadToolCallStore) return childThreadParts(store);
  switch (store.bodyView.kind) {
    case "diff": {
      const { tc, store: thread } = props;
      // It is worked out anew whenever any file of the thread changes.
      const state = narrowed(() => thread.operations.getFileEditCardState(tc), compareStructural);
      return {
        title: state.title,
        subtitle: fileEditSubtitle(state, thread) ?? "",
        segmentStreaming: state.isRunning,
        growContent: true,
        children: hasFileEditCardBody(state) && <FileEditBody state={state} threadStore={thread} />,
      };
    }
    case "liveSession": {
      const controller = store.liveSessionController;
      if (controller?.ended) return { onClick: controller.resume };
      return { growContent: true, children: <LiveSessionBody store={store} /> };
    }
    case "media": {
      const { imageUrl } = store;
      const { onImageClick } = props;
      const open = imageUrl && onImageClick ? () => onImageClick(imageUrl) : undefined;
      return { growContent: true, children: <ImageCard store={store} onClick={open} /> };
    }
    default:
      return {};
  }
}

/** The row's own click opens its body, when it has one. */
function childThreadParts(store: ChildThreadToolCallStore): ToolRowParts {
  const { isClickable, isError, subtitle } = store.display;
  const state = isError && callStateOf(store.tc) === "done" ? "failed" : undefined;
  if (!isClickable) return { state };
  const follow = (event: MouseEvent) => {
    event.preventDefault();
    event.stopPropagation();
    store.navigate();
  };
  return {
    state,
    onClick: () => store.navigate(),
    subtitle: (
      <ThreadLink
        href={deepLinkPath.thread(store.display.targetThreadId ?? "")}
        data-row-interactive=""
        onClick={follow}
      >
        {subtitle}
      </ThreadLink>
    ),
  };
}
