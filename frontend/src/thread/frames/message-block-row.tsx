import { memo } from "react";
import { AssistantRowShell, TranscriptBlockContent } from "../../transcript/index.ts";
import { AssistantSegmentFrame } from "./assistant-segment-frame.tsx";
import type { FrameProps } from "./frame-props.ts";
import { SystemMessageRow } from "./system-message-row.tsx";
import { UserMessageFrame } from "./user-message-frame.tsx";

/** One row of the transcript, in the frame of its kind. */
export const MessageBlockRow = memo(function MessageBlockRow(props: FrameProps) {
  const { block, store } = props;
  switch (block.kind) {
    case "user":
      return <UserMessageFrame {...props} />;
    case "system":
      return <SystemMessageRow {...props} />;
    case "assistant-segment":
      return <AssistantSegmentFrame {...props} />;
    default:
      return (
        <AssistantRowShell data-role="assistant">
          <TranscriptBlockContent block={block} display={store.display} />
        </AssistantRowShell>
      );
  }
});
