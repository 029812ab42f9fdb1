/*
 * Draws a tool call from its live store. The store's painted parts go onto the shared row first,
 * and the parts that suit the kind of call are spread over them, so the live ones win where both
 * name the same prop. Child threads, automations, file edits, live sessions and media have parts
 * of their own; other calls keep the painted ones.
 */
import { compareStructural } from "mobx";
import { observer } from "mobx-react-lite";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import type { AutomationCard } from "#shared/runtime/conversation/tool-calls/cards/automation-card.ts";
import { hasFileEditCardBody } from "#shared/runtime/conversation/tool-calls/cards/file-edit-card.ts";
import { ChildThreadToolCallStore } from "#shared/runtime/conversation/tool-calls/create-tool-call-store.ts";
import { paintOfToolStore } from "#shared/runtime/conversation/tool-calls/tool-body-paint.ts";
import type { ToolCallStore } from "#shared/runtime/conversation/tool-calls/tool-call-store.ts";
import { narrowed } from "#shared/runtime/ground/stores/narrowed.ts";
import { callStateOf } from "#shared/tools/call-state.ts";
import { deepLinkPath } from "#shared/url/build-deep-link.ts";
import { onDemand } from "../../components/on-demand.tsx";
import { ToolRow } from "../activity/tool-row.tsx";
import { FileEditBody } from "../file-edits/file-edit-body.tsx";
import { fileEditSubtitle } from "../file-edits/file-edit-subtitle.tsx";
import { LiveSessionBody } from "../live-session/live-session-body.tsx";
import { ImageCard } from "./image-card.tsx";
import { RowLink } from "./row-link.tsx";
import type { ToolCallRowProps } from "./tool-call-row.tsx";
import { paintedRowParts, type ToolRowParts } from "./tool-row-parts.tsx";
import { useToolImage, useToolStore } from "./use-tool-store.ts";

/** They show once a row is unfolded. */
const AutomationDetails = onDemand(
  async () => (await import("./automation-details.tsx")).AutomationDetails,
);

/**
 * The thread is optional in the row's general props and required here, so ToolCallRow checks for
 * it before it picks this row.
 */
type LiveToolRowProps = ToolCallRowProps & { store: Thread };

/** A tool call of an open thread. */
export const LiveToolRow = observer(function LiveToolRow(props: LiveToolRowProps) {
  const { tc, store: thread, findMatches } = props;
  const store = useToolStore(thread, tc);
  useToolImage(store);
  // The order of the props matters: the spreads come last and may replace the click handler and
  // the streaming flag set above them. A key that is present but undefined replaces an earlier
  // value as well.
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
  // These two are asked before the body view, so a child thread or an automation keeps its own
  // parts whatever kind of body it has.
  if (store instanceof ChildThreadToolCallStore) return childThreadParts(store);
  if (store.automationCard) return automationParts(store, store.automationCard);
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
      // An ended session gets no new body here; a click on the row resumes it. The function is
      // handed over bare, so it must not rely on being called as a method of the controller.
      if (controller?.ended) return { onClick: controller.resume };
      return { growContent: true, children: <LiveSessionBody store={store} /> };
    }
    case "media": {
      const { imageUrl } = store;
      const { onImageClick } = props;
      // If either the address or the handler is missing, this stays undefined and the card's
      // button is disabled.
      const open = imageUrl && onImageClick ? () => onImageClick(imageUrl) : undefined;
      return { growContent: true, children: <ImageCard store={store} onClick={open} /> };
    }
    default:
      // Nothing is laid over the painted parts, so they show as they are.
      return {};
  }
}

/** The row's own click opens its body, when it has one. */
function childThreadParts(store: ChildThreadToolCallStore): ToolRowParts {
  const { isClickable, isError, subtitle } = store.display;
  // A call can be done while its child thread has an error, and then the row says failed. In other
  // cases no state is named here.
  const state = isError && callStateOf(store.tc) === "done" ? "failed" : undefined;
  if (!isClickable) return { state };
  return {
    state,
    // The row and the link in its subtitle both navigate. RowLink stops its click from rising to
    // the row, or one click would navigate twice.
    onClick: () => store.navigate(),
    subtitle: (
      <RowLink
        href={deepLinkPath.thread(store.display.targetThreadId ?? "")}
        onOpen={() => store.navigate()}
      >
        {subtitle}
      </RowLink>
    ),
  };
}

/** A failed call shows why, as any other does. */
function automationParts(store: ToolCallStore, card: AutomationCard): ToolRowParts {
  const { onRowClick: open } = store;
  const { hasDetails, isError, subtitle, targetAutomationId = "", targetThreadId, title } = card;
  // The thread of a run goes before the automation itself when both are known.
  const href = targetThreadId
    ? deepLinkPath.thread(targetThreadId)
    : deepLinkPath.automation(targetAutomationId);
  // Without a click handler there is no link, and the subtitle below falls back to plain words.
  const name = open && (
    <RowLink href={href} onOpen={open}>
      {subtitle}
    </RowLink>
  );
  // After an error the children key is left out, not set to undefined, so the painted body that
  // was spread earlier stays in place. Details replace that body only when the call went well and
  // the card has some.
  return {
    title,
    subtitle: name ?? subtitle,
    ...(!isError &&
      hasDetails && {
        children: (
          <AutomationDetails call={store.tc} threadId={targetThreadId} onOpen={() => open?.()} />
        ),
      }),
  };
}
