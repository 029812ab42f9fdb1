import { EmptyModule } from "../runtime-module.ts";

export class ThreadPlaceholder extends EmptyModule {
  readonly localMessageCacheEvictor = { async evictAll(): Promise<void> {} };
}
