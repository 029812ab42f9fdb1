/** A typed name as a file can have it: what would lead into another folder becomes "-". */
export function entryNameFrom(typed: string): string {
  return typed.trim().replace(/[/\\]/g, "-");
}

/** These stand for the folder itself and the one above it. */
export function isReservedName(name: string): boolean {
  return name === "." || name === "..";
}
