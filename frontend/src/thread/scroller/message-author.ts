/*
 * Chooses the name under which a message is announced, from the kind of its block, its sending
 * agent and the thread's channel.
 */
import { t } from "@lingui/core/macro";
import type { RenderBlock } from "#shared/runtime/conversation/thread/display/blocks/render-block.ts";
import { messagingProviderNames } from "#shared/runtime/conversation/thread/messaging-provider.ts";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";

/** By whom a screen reader finds a message. */
export function authorOf(
  { agentName, channel, display, runtime }: Thread,
  { kind, messageId }: RenderBlock,
): string {
  if (kind === "system") return t`Notice`;
  if (kind !== "user") return agentName;
  // A user row may have been sent by an agent: one that cannot be found is called "Agent". Without
  // such a sender, the name of the channel's messaging provider goes before "You".
  const agentId = display.messageViewFor(messageId)?.message.sender_agent_id;
  if (agentId) return runtime.agents.agentById(agentId)?.name ?? t`Agent`;
  return channel.provider ? messagingProviderNames[channel.provider] : t`You`;
}
