import type { PlatformKind } from "../../platform-hooks.ts";

export interface Announcement {
  /** Dismissals are stored by it, so it never changes. */
  id: string;
  kind: "get_started" | "whats_new";
  /** An ISO date. */
  publishedAt: string;
  /** Every platform unless given. */
  platforms?: PlatformKind[];
  title: string;
  subtitle?: string;
  icon: "tools" | "lightning" | "sparkle" | "wave" | "gift" | "files";
  /** "blue" unless given. */
  accent?: "coral" | "amber" | "violet" | "blue" | "green";
}

/** The cards of this build. */
export const announcements: readonly Announcement[] = [];

/** What helps to get started comes before news; within a kind the newest is first. */
export function compareAnnouncements(a: Announcement, b: Announcement): number {
  if (a.kind !== b.kind) return a.kind === "get_started" ? -1 : 1;
  if (a.publishedAt === b.publishedAt) return 0;
  return a.publishedAt > b.publishedAt ? -1 : 1;
}
