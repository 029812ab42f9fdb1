import { deterministicUuid } from "#shared/sync/deterministic-uuid.ts";
import type { ServiceParts } from "../parts.ts";

/** Gives the assistant of a space its one account in a chat app. Answers the address of the chat. */
export function connectChatApp(parts: ServiceParts, spaceId: string, provider: string): string {
  const { clock, rows, settings, spaces } = parts;
  const id = deterministicUuid(spaceId, `messaging:${provider}`);
  const chatUrl = `${settings.samplesUrl}/chat-app.html`;
  rows.write("messaging_agent_accounts", id, {
    space_id: spaceId,
    agent_id: spaces.assistantOf(spaceId),
    provider,
    display_name: "Tovane",
    status: "active",
    open_url: chatUrl,
    created_at: rows.read("messaging_agent_accounts", id)?.created_at ?? clock.now(),
    updated_at: clock.now(),
  });
  return chatUrl;
}
