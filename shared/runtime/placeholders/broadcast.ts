/*
 * Takes subscriptions without registering them, and returns an unsubscribe function that does
 * nothing.
 */
import { EmptyModule } from "../runtime-module.ts";

export class BroadcastPlaceholder extends EmptyModule {
  subscribe(_spaceId: string): () => void {
    return () => {};
  }
}
