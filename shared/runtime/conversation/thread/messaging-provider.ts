/** The chat apps that a thread can belong to, each with its name. */
export const MESSAGING_PROVIDER_NAMES = {
  slack: "Slack",
  telegram: "Telegram",
  imessage: "iMessage",
  whatsapp: "WhatsApp",
} as const;

export type MessagingProvider = keyof typeof MESSAGING_PROVIDER_NAMES;

export function toMessagingProvider(value: unknown): MessagingProvider | null {
  const isKnown = typeof value === "string" && Object.hasOwn(MESSAGING_PROVIDER_NAMES, value);
  return isKnown ? (value as MessagingProvider) : null;
}
