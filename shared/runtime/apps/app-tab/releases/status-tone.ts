/** How something about an app stands, at a glance. */
export type StatusTone = "neutral" | "orange" | "red" | "blue" | "green";
