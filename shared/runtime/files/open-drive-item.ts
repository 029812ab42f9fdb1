import type { AppRuntime } from "../app-runtime.ts";

export interface DriveFileAddress {
  filePath: string;
  containerId?: string | null;
  computerId?: string | null;
  /** One that has gone since is told to be missing, and isn't begun anew. */
  wasThere?: boolean;
}

/** Opens a file of the current space in a tab of the work pane; answers whether there was one to open. */
export function openDriveItem(
  { panes, space }: AppRuntime,
  { filePath, containerId, computerId, wasThere }: DriveFileAddress,
): boolean {
  const spaceId = space.currentSpaceId;
  if (!spaceId || !filePath) return false;
  const place = containerId ? { containerId } : { computerId: computerId ?? undefined };
  panes.navigation.openResource({
    config: { type: "file", spaceId, filePath, wasThere, ...place },
  });
  return true;
}
