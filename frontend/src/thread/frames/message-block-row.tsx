import { observer } from "mobx-react-lite";
import { memo } from "react";
import { AssistantRowShell, TranscriptBlockContent } from "../../transcript/index.ts";
import { AssistantSegmentFrame } from "./assistant-segment-frame.tsx";
import type { FrameProps } from "./frame-props.ts";
import { SystemMessageRow } from "./system-message-row.tsx";
import { UserMessageFrame } from "./user-message-frame.tsx";

/** One row of the transcript, in the frame of its kind. */
export const MessageBlockRow = memo(function MessageBlockRow(props: FrameProps) {
  switch (props.block.kind) {
    case "user":
      return <UserMessageFrame {...props} />;
    case "system":
      return <SystemMessageRow {...props} />;
    case "assistant-segment":
      return <AssistantSegmentFrame {...props} />;
    default:
      return <HeaderFrame {...props} />;
  }
});

/** What stands above segments, or for a reply that has none yet. */
const HeaderFrame = observer(function HeaderFrame({ block, store, tab }: FrameProps) {
  const view = tab.messageViewFor(block.messageId);
  return (
    <AssistantRowShell $isFadedOut={view?.isFadedOut} data-role="assistant">
      <TranscriptBlockContent block={block} display={store.display} />
    </AssistantRowShell>
  );
});
