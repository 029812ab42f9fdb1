import { t } from "@lingui/core/macro";
import { compareShallow } from "mobx";
import { observer } from "mobx-react-lite";
import { memo } from "react";
import styled from "styled-components";
import { segmentKey } from "#shared/runtime/thread/records/merge-segments.ts";
import { plainTextOf, type ThreadMessage } from "#shared/runtime/thread/records/messages.ts";
import { isToolCall, type Segment } from "#shared/runtime/thread/records/segments.ts";
import type { Thread } from "#shared/runtime/thread/thread.ts";
import { Button, PlainButton } from "../components/button/button.tsx";
import { spacing } from "../components/tokens/sizes.ts";
import { EditInput } from "./inputs.tsx";
import { ErrorNote, Line, Note } from "./parts.ts";

const Row = styled.article`
  padding: ${spacing.md}px 0;
  white-space: pre-wrap;
  overflow-wrap: anywhere;
  user-select: text;

  [data-segment] {
    padding: ${spacing.xs}px 0;
  }

  [data-segment]:not([data-segment="text"]) {
    color: var(--text-secondary);
  }

  [data-segment="thinking"] {
    font-style: italic;
  }

  [data-status="error"] {
    color: var(--error);
  }
`;

const UserLine = styled(Line)`
  flex-wrap: nowrap;
  justify-content: flex-end;

  & + & {
    margin-top: ${spacing.sm}px;
  }

  &:not(:hover, :focus-within) > [data-on-hover] {
    opacity: 0;
  }
`;

const Bubble = styled.div`
  max-width: 80%;
  padding: ${spacing.md}px ${spacing.lg}px;
  border-radius: 12px;
  background: var(--fill-subtle);
`;

/** A long reply is drawn in runs, of which a frame changes only the last. */
const segmentsPerRun = 40;

interface RowProps {
  thread: Thread;
  message: ThreadMessage;
}

export const UserRow = observer(function UserRow({ thread, message }: RowProps) {
  const { composer, runtime } = thread;
  const { id, files, send_status: status } = message;
  const editInput = composer.getEditInput(id);
  const text = plainTextOf(message);
  // Nobody uploads the files of a message that was left behind by an earlier page.
  const hasFailed = status === "failed" || (status === "uploading" && !runtime.send.hasPending(id));
  const unsent = status ? runtime.send.pendingFilesFor(id) : [];
  const names =
    unsent.length > 0
      ? unsent.map(({ name }) => name)
      : files?.map(({ fileName, path }) => fileName ?? path);

  if (editInput) {
    return (
      <Row data-role="user">
        <EditInput thread={thread} messageId={id} input={editInput} />
      </Row>
    );
  }
  return (
    <Row data-role="user">
      <UserLine>
        {!message.sender_agent_id && (
          <PlainButton
            data-on-hover
            $size="sm"
            onClick={() => composer.startEditMessage(id, text, files)}
          >
            {t`Edit`}
          </PlainButton>
        )}
        <Bubble>
          {text && <div data-segment="text">{text}</div>}
          {names && <Note>{names.join(", ")}</Note>}
        </Bubble>
      </UserLine>
      {hasFailed ? (
        <UserLine>
          <ErrorNote>{t`Didn't send`}</ErrorNote>
          <Button $size="sm" onClick={() => runtime.send.retry(id)}>{t`Retry`}</Button>
        </UserLine>
      ) : (
        status === "uploading" && (
          <UserLine>
            <Note>{t`Uploading`}</Note>
          </UserLine>
        )
      )}
    </Row>
  );
});

export const ReplyRow = memo(function ReplyRow({ thread, message }: RowProps) {
  const { segments } = message;
  const runs: Segment[][] = [];
  for (const segment of segments) {
    const index = Math.floor((segment.order ?? 0) / segmentsPerRun);
    runs[index] ??= [];
    runs[index].push(segment);
  }
  const hasEarlierSteps =
    segments.length < (message.segment_count ?? 0) && Number(segments[0]?.order) > 0;
  return (
    <Row data-role={message.role}>
      {hasEarlierSteps && <EarlierSteps thread={thread} message={message} />}
      {segments.length === 0 && <Note>{t`Thinking`}</Note>}
      {runs.map((run, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the index follows from the orders of the segments
        <SegmentRun key={index} segments={run} />
      ))}
    </Row>
  );
});

const EarlierSteps = observer(function EarlierSteps({ thread: { history }, message }: RowProps) {
  const { id, segment_count: count } = message;
  const status = history.activityBoundaryStatus(id);
  const load = () => {
    if (status === "error") void history.retryActivityPage(id);
    else if (history.hasMoreActivity(id)) void history.loadOlderActivity(id);
    else history.expandActivity(id, count ?? 0);
  };
  return (
    <Button $size="sm" disabled={status === "loading"} onClick={load}>
      {status === "error" ? t`Retry` : t`Earlier steps`}
    </Button>
  );
});

const SegmentRun = memo(
  function SegmentRun({ segments }: { segments: readonly Segment[] }) {
    return (
      <div>
        {segments.map((segment) => (
          <SegmentRow key={segmentKey(segment)} segment={segment} />
        ))}
      </div>
    );
  },
  (before, now) => compareShallow(before.segments, now.segments),
);

const SegmentRow = memo(function SegmentRow({ segment }: { segment: Segment }) {
  if (!isToolCall(segment)) return <div data-segment={segment.type}>{segment.content}</div>;
  const { name, status, errorText } = segment;
  return (
    <div data-segment="tool_call" data-status={status}>
      {`${name} · ${errorText || status.replace("_", " ")}`}
    </div>
  );
});
