/** Who talks to the support team. */
export interface MessengerIdentity {
  userId: string;
  email: string;
  name: string;
  /** Signed by the service. */
  userJwt: string;
  spaceId?: string;
  spaceName?: string;
  env: string;
}

/** The outside messenger in which the support team answers. */
export interface SupportMessenger {
  boot(identity: MessengerIdentity): void;
  shutdown(): void;
  show(): void;
  showConversation(conversationId: string): void;
}

export const noopSupportMessenger: SupportMessenger = {
  boot() {},
  shutdown() {},
  show() {},
  showConversation() {},
};
