import { EmptyModule } from "../runtime-module.ts";

export class DrivePlaceholder extends EmptyModule {
  readonly cache = {
    eviction: { async evictAll(): Promise<void> {} },
    fs: { async clearAllLocalCaches(): Promise<void> {} },
  };
}
