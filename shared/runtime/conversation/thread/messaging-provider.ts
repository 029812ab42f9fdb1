/** The chat apps that a thread can belong to, each with its name. */
export const messagingProviderNames = {
  slack: "Slack",
  telegram: "Telegram",
  imessage: "iMessage",
  whatsapp: "WhatsApp",
} as const;

export type MessagingProvider = keyof typeof messagingProviderNames;

export function toMessagingProvider(value: unknown): MessagingProvider | null {
  const isKnown = typeof value === "string" && Object.hasOwn(messagingProviderNames, value);
  return isKnown ? (value as MessagingProvider) : null;
}
