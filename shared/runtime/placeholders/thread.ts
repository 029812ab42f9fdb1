import { EmptyModule } from "../runtime-module.ts";

export class ThreadPlaceholder extends EmptyModule {
  readonly list = { showLoadingState: false };
  readonly localMessageCacheEvictor = { async evictAll(): Promise<void> {} };
}
