/*
 * Tells whether an open tab already covers a request, and which synced row a tab depends on.
 * Comparison starts from the type, then goes by the fields that the requested config picks. Files
 * take a longer path: by location when either side has one, else by ids and path in isSameFile.
 * The mapping to a row stands apart from this, and nothing here keeps state.
 */
import type { FileTabConfig, TabConfig } from "../../../../types/tab-config.ts";
import {
  type FileTarget,
  fileLocationFromTarget,
  fileLocationKey,
} from "../../../files/places/file-location.ts";

/** Whether a tab shows what is requested already. The request decides which fields count. */
export function tabConfigsEqual(open: TabConfig, requested: TabConfig): boolean {
  if (open.type !== requested.type) return false;
  const agree = (...fields: string[]) =>
    fields.every((field) => Reflect.get(open, field) === Reflect.get(requested, field));
  switch (requested.type) {
    case "new":
      return false;
    case "thread":
      return agree("threadId");
    case "file":
      return fileConfigsEqual(open as FileTabConfig, requested);
    case "app":
      return agree("appId");
    case "terminal":
      // Without the check, two terminals with no session id would agree, as undefined equals
      // undefined, and count as one.
      return Boolean(requested.sessionId) && agree("sessionId");
    case "desktop":
      return agree(requested.sessionId ? "sessionId" : "computerId");
    case "browser":
      return Boolean(requested.browserTabId) && agree("browserTabId");
    case "app-logs":
      return agree("appId", "logSourceId", "follow");
    case "agent":
      return agree("agentId");
    default:
      return true;
  }
}

function fileConfigsEqual(open: FileTabConfig, requested: FileTabConfig): boolean {
  // One location is enough to compare by key. Both sides then go through fileLocationFromTarget,
  // and when either yields nothing the files count as different.
  if (!open.location && !requested.location) return isSameFile(open, requested);
  const [one, other] = [open, requested].map(fileLocationFromTarget);
  if (!one || !other || open.spaceId !== requested.spaceId) return false;
  return fileLocationKey(one) === fileLocationKey(other);
}

/** Goes by the most exact thing that the request names. */
export function isSameFile(open: FileTarget, requested: FileTarget): boolean {
  const agree = (...fields: (keyof FileTarget)[]) =>
    open.spaceId === requested.spaceId && fields.every((field) => open[field] === requested[field]);
  // The order matters: a request with both containerId and computerId goes by container and path,
  // whatever computer the open tab names.
  if (requested.containerId) return agree("containerId", "filePath");
  if (requested.computerId) return agree("computerId", "filePath");
  return agree(requested.driveItemId ? "driveItemId" : "filePath");
}

/** The synced row whose deletion ends a tab. */
export interface TabRowTarget {
  table: "drive_items" | "threads";
  id: string;
}

export function tabRowTarget(config: TabConfig): TabRowTarget | null {
  const target = (table: TabRowTarget["table"], id?: string) => (id ? { table, id } : null);
  switch (config.type) {
    case "app":
    case "app-logs":
      return target("drive_items", config.appId);
    case "file":
      // The container wins over the file's own drive item; with neither id the result is null.
      return target("drive_items", config.containerId || config.driveItemId);
    case "thread":
      return target("threads", config.threadId);
    default:
      return null;
  }
}
