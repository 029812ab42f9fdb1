/*
 * Tells how the sending of a message stands, from the view's send status. A failure shows its
 * time, the errors of single files and a retry button; an upload shows progress per file; every
 * other status renders nothing.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { formatRecentDayTime } from "#shared/locale/date-texts.ts";
import type { MessageRowView } from "#shared/runtime/conversation/thread/display/messages/message-row-view.ts";
import { LoadingDots } from "../../components/form/loading-dots.tsx";
import { SendRetryButton, SendStatusItem, SendStatusLine } from "../../transcript/index.ts";

interface MessageSendStatusProps {
  view: MessageRowView;
  onRetry(): void;
}

export const MessageSendStatus = observer(function MessageSendStatus({
  view,
  onRetry,
}: MessageSendStatusProps) {
  // Only files with an error message are listed, as "name: message"; a failure without file errors
  // still gets the time and the retry button.
  if (view.sendStatus === "failed") {
    return (
      <SendStatusLine role="status" $isFailed>
        <span>{t`Didn't send`}</span>
        <span>{formatRecentDayTime(view.timestamp)}</span>
        {view.sendFiles.map(
          ({ id, name, errorMessage }) =>
            errorMessage && <span key={id}>{`${name}: ${errorMessage}`}</span>,
        )}
        <SendRetryButton onClick={onRetry}>{t`Retry`}</SendRetryButton>
      </SendStatusLine>
    );
  }
  if (view.sendStatus !== "uploading") return null;
  // Without files there is just one general loading line. Otherwise each file has its own mark: a
  // tick once "ready", the word for failed on "error", and dots in every other status.
  return (
    <SendStatusLine role="status" aria-label={t`Uploading`}>
      {view.sendFiles.length === 0 && <LoadingDots>{t`Uploading`}</LoadingDots>}
      {view.sendFiles.map(({ id, name, status }) => (
        <SendStatusItem
          key={id}
          title={name}
          $isDone={status === "ready"}
          $isError={status === "error"}
        >
          {name}
          {status === "ready" ? " ✓" : status === "error" ? ` · ${t`Failed`}` : <LoadingDots />}
        </SendStatusItem>
      ))}
    </SendStatusLine>
  );
});
