import type { ServiceParts } from "../parts.ts";

const FIRST_LOOK_MS = 60_000;
const LOOK_EVERY_MS = 3_600_000;

/** Empties the trash of what has been in it for its time. Ends when the returned function is called. */
export function emptyTrashInTime({ clock, driveItems, trash }: ServiceParts): () => void {
  const look = () => {
    cancel = clock.after(LOOK_EVERY_MS, look);
    try {
      driveItems.removeExpired();
      trash.removeExpired();
    } catch (error) {
      console.error("The trash could not be emptied:", error);
    }
  };
  let cancel = clock.after(FIRST_LOOK_MS, look);
  return () => cancel();
}
