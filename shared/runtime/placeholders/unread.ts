/*
 * Accepts that a thread was read and records nothing.
 */
import { EmptyModule } from "../runtime-module.ts";

export class UnreadPlaceholder extends EmptyModule {
  markRead(_threadId: string, _lastMessageAt?: number | null) {}
}
