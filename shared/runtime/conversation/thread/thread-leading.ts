import type { MessagingProvider } from "./messaging-provider.ts";

export type ChatHeaderLeadingKind = "agent-avatar" | "channel-logo" | "chat-bubble";

/** The mark before the title of a conversation. */
export interface ThreadLeading {
  kind: ChatHeaderLeadingKind;
  provider: MessagingProvider | null;
}

export function threadLeading(isMain: boolean, provider: MessagingProvider | null): ThreadLeading {
  if (isMain) return { kind: "agent-avatar", provider };
  return { kind: provider ? "channel-logo" : "chat-bubble", provider };
}
