import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import type { ReactNode } from "react";
import type { RenderBlock } from "#shared/runtime/conversation/thread/display/blocks/render-block.ts";
import { messagingProviderNames } from "#shared/runtime/conversation/thread/messaging-provider.ts";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import { narrowed } from "#shared/runtime/ground/stores/narrowed.ts";

/** The rows of one message, which a screen reader finds by its author. It has no box, so that a question can stick to the top. */
export const MessageArticle = observer(function MessageArticle(props: {
  thread: Thread;
  block: RenderBlock;
  children: ReactNode;
}) {
  const { thread, block, children } = props;
  return (
    <article aria-label={narrowed(() => authorOf(thread, block))} style={{ display: "contents" }}>
      {children}
    </article>
  );
});

function authorOf({ agentName, channel, display, runtime }: Thread, block: RenderBlock): string {
  if (block.kind === "system") return t`Notice`;
  if (block.kind !== "user") return agentName;
  const agentId = display.messageViewFor(block.messageId)?.message.sender_agent_id;
  if (agentId) return runtime.agents.agentById(agentId)?.name ?? t`Agent`;
  return channel.provider ? messagingProviderNames[channel.provider] : t`You`;
}
