/*
 * Builds a file's location from partial knowledge, and a string key from a location.
 */
import type { FileLocation } from "../../types/tab-config.ts";

/** Whatever is known of where a file is. */
export interface FileTarget {
  spaceId?: string;
  filePath?: string;
  containerId?: string;
  driveItemId?: string;
  computerId?: string;
  location?: FileLocation;
}

export function fileLocationFromTarget(target: FileTarget): FileLocation | undefined {
  const { location, containerId, driveItemId, computerId } = target;
  const spaceId = location?.spaceId || target.spaceId;
  const path = location?.path || target.filePath;
  // A given location's own space and path win over the loose fields, and a container wins over a
  // computer.
  if (!spaceId || !path) return location;
  if (location) return { ...location, spaceId, path };
  if (containerId) return { type: "container", spaceId, containerId, path, driveItemId };
  return computerId ? { type: "computer", spaceId, computerId, path } : undefined;
}

/**
 * The path comes last, so a folder's key, "container:s:c:docs", begins the key of "docs/a.md",
 * which moving kept edits relies on.
 */
export function fileLocationKey(location: FileLocation): string {
  const holderId = location.type === "container" ? location.containerId : location.computerId;
  return `${location.type}:${location.spaceId}:${holderId}:${location.path}`;
}
