import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import { narrowed } from "#shared/runtime/ground/stores/narrowed.ts";
import { Unseen } from "../../components/unseen.ts";

/** Tells a screen reader that the answer for which the user has waited is complete. The transcript itself would be read word by word. */
export const AnswerNews = observer(function AnswerNews({ thread }: { thread: Thread }) {
  const { messageViews, turnStatus } = thread.display;
  const isGenerating = narrowed(() => turnStatus.isGenerating);
  const [hasWaited, setHasWaited] = useState(isGenerating);
  if (isGenerating && !hasWaited) setHasWaited(true);

  const isComplete = narrowed(() => {
    const last = messageViews.last && thread.display.messageViewFor(messageViews.last.id);
    return last?.message.turn_outcome === "completed";
  });
  const { agentName } = thread;
  return (
    <Unseen role="status">
      {hasWaited && !isGenerating && isComplete && t`${agentName} has answered.`}
    </Unseen>
  );
});
