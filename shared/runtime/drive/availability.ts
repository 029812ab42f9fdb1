type UnavailableReason = "no-computer" | "unlinked" | "offline" | "unreachable" | "not-synced";

/** How the files of a container stand. */
export type DriveAvailability =
  { status: "ready" | "loading" | "waking" } | { status: "unavailable"; reason: UnavailableReason };

/** What a row of the tree says of it. */
export interface FsNodeState {
  fsStatus?: "loading" | "waking" | "unavailable";
  fsUnavailableReason?: UnavailableReason;
}

export function availabilityNodeFields(availability: DriveAvailability): FsNodeState {
  if (availability.status === "ready") return {};
  if (availability.status !== "unavailable") return { fsStatus: availability.status };
  return { fsStatus: "unavailable", fsUnavailableReason: availability.reason };
}

/** Trying again would not help. */
export function isLastingUnavailability(availability: DriveAvailability): boolean {
  return availability.status === "unavailable" && availability.reason !== "unreachable";
}
