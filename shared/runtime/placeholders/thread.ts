/*
 * Offers an empty thread list and does nothing for file URLs or cache eviction.
 */
import { EmptyModule } from "../runtime-module.ts";

export class ThreadPlaceholder extends EmptyModule {
  readonly list = {
    showLoadingState: false,
    threads: [] as { id: string; title: string; newest_turn_order?: number | null }[],
    // Answers `unknown`, not `empty`, so no thread is claimed to lack messages.
    contentState: (_threadId: string): "unknown" | "empty" | "has_messages" => "unknown",
  };
  readonly fileUrls = { ensureUrls(_spaceId: string, _paths: readonly string[]) {} };
  readonly localMessageCacheEvictor = { async evictAll(): Promise<void> {} };
}
