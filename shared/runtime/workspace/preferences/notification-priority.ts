/** A silent push, a banner with sound, or an alert that stays. */
export type NotificationPriority = "low" | "default" | "high";

export function notificationPriorityOf(record: unknown): NotificationPriority {
  const priority = (record as { priority?: unknown } | null | undefined)?.priority;
  return priority === "low" || priority === "high" ? priority : "default";
}
