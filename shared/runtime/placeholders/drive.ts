import type { FsChanges } from "../../types/realtime.ts";
import { EmptyModule } from "../runtime-module.ts";

interface FileLocation {
  type: "container";
  spaceId: string;
  containerId: string;
  path: string;
}

export class DrivePlaceholder extends EmptyModule {
  readonly cache = {
    eviction: { async evictAll(): Promise<void> {} },
    fs: {
      applyDelta: async (_delta: Required<FsChanges>): Promise<boolean> => false,
      async invalidateContainer(_containerId: string): Promise<void> {},
      async clearAllLocalCaches(): Promise<void> {},
    },
    file: { async invalidate(_location: FileLocation): Promise<void> {} },
  };
}
