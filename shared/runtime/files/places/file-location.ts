import type { FileLocation, FileTabConfig } from "../../../types/tab-config.ts";

/** Whatever is known of where a file is. */
export interface FileTarget {
  spaceId?: string;
  filePath?: string;
  containerId?: string;
  driveItemId?: string;
  computerId?: string;
  location?: FileLocation;
}

/** Where one file is: in a container, on a computer, or only under an item of the drive. */
export interface FilePlace extends Omit<FileTarget, "location"> {
  spaceId: string;
  filePath: string;
}

/** Takes nothing else from a record. */
export function filePlace(record: FilePlace): FilePlace {
  const { spaceId, filePath, containerId, driveItemId, computerId } = record;
  return { spaceId, filePath, containerId, driveItemId, computerId };
}

export function fileLocationFromTarget(target: FileTarget): FileLocation | undefined {
  const { location, containerId, driveItemId, computerId } = target;
  const spaceId = location?.spaceId || target.spaceId;
  const path = location?.path || target.filePath;
  if (!spaceId || !path) return location;
  if (location) return { ...location, spaceId, path };
  if (containerId) return { type: "container", spaceId, containerId, path, driveItemId };
  return computerId ? { type: "computer", spaceId, computerId, path } : undefined;
}

export function fileLocationKey(location: FileLocation): string {
  const holderId = location.type === "container" ? location.containerId : location.computerId;
  return `${location.type}:${location.spaceId}:${holderId}:${location.path}`;
}

/** Completes a reference to a file, so that its location and its plain fields agree. */
export function fileTabStateFromLocation(reference: Partial<FileTabConfig>): FileTabConfig {
  const spaceId = reference.spaceId || reference.location?.spaceId;
  const filePath = reference.filePath || reference.location?.path;
  if (!spaceId) throw new Error("Cannot create file state without a space");
  if (!filePath) throw new Error("Cannot create file state without a path");
  const text = reference.text ?? "";
  const state: FileTabConfig = { ...reference, type: "file", spaceId, filePath, text };
  const location = fileLocationFromTarget(state);
  if (!location) return state;
  const { containerId: _container, computerId: _computer, driveItemId, ...rest } = state;
  const placed = { ...rest, location, spaceId: location.spaceId, filePath: location.path };
  if (location.type === "computer") return { ...placed, computerId: location.computerId };
  const { containerId } = location;
  return { ...placed, containerId, driveItemId: location.driveItemId ?? driveItemId };
}
