import { BellIcon } from "@phosphor-icons/react/Bell";
import { observer } from "mobx-react-lite";
import { useEffect } from "react";
import { ActivityRow, AssistantRowShell, RowPlaceholder } from "../../transcript/index.ts";
import type { FrameProps } from "./frame-props.ts";

/** A notice, such as that a child thread has finished. It opens what it tells of. */
export const SystemMessageRow = observer(function SystemMessageRow({
  block: { messageId },
  store,
  tab,
}: FrameProps) {
  const view = tab.messageViewFor(messageId);
  const target = view?.notificationTarget;
  const sessionId = target?.kind === "terminal" ? target.sessionId : null;
  const sessions = store.runtime.terminalSessionCache;

  useEffect(() => {
    if (!sessionId) return;
    sessions.watch(sessionId);
    return () => sessions.unwatch(sessionId);
  }, [sessions, sessionId]);

  if (!view?.textContent) return <RowPlaceholder />;
  const open = () => tab.openSystemNotification(messageId);
  return (
    <AssistantRowShell $isFadedOut={view.isFadedOut} data-role="system" data-message-id={messageId}>
      <ActivityRow
        icon={<BellIcon size={14} />}
        title={view.textContent}
        // Nothing else shows the end of a long one.
        groupBody
        onClick={view.canOpenSystemNotification ? open : undefined}
      />
    </AssistantRowShell>
  );
});
