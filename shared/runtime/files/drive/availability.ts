import type { ComputerDisplayState } from "../../computers/computer-states.ts";
import { type DriveItem, isGitBackedMount } from "./drive-items.ts";

/** What a row says of the files below it; nothing when there is nothing to say. */
export interface FsNodeState {
  fsStatus?: "loading" | "waking" | "cloning" | "unavailable";
  fsUnavailableReason?: "no-computer" | "unlinked" | "offline" | "unreachable" | "not-synced";
}

/** What the state of its computer says of a container; nothing when that tells no more than the files themselves. */
export function obstacleOf(
  item: DriveItem,
  computerState: ComputerDisplayState | undefined,
): FsNodeState {
  // The service has the files of storages, and answers for an app whose computer is off.
  if (item.type === "storage") return {};
  if (computerState === "waking") return { fsStatus: "waking" };
  if (item.type !== "mount") return {};
  if (!item.checkoutComputerId && !item.computerId)
    return { fsStatus: "unavailable", fsUnavailableReason: "no-computer" };
  if (computerState === "unlinked") {
    return { fsStatus: "unavailable", fsUnavailableReason: "unlinked" };
  }
  const isOff = computerState === "offline" || computerState === "stopped";
  if (isOff) return { fsStatus: "unavailable", fsUnavailableReason: "offline" };
  // Its branch is known once it has been fetched.
  if (item.branch || !isGitBackedMount(item)) return {};
  if (!item.syncError) return { fsStatus: "cloning" };
  return { fsStatus: "unavailable", fsUnavailableReason: "not-synced" };
}

/** Nothing is asked of such a container: trying would not help. The files of an app can be read while its computer wakes. */
export function isBlocked({ type }: DriveItem, { fsStatus }: FsNodeState): boolean {
  return type === "mount" && fsStatus !== undefined;
}
