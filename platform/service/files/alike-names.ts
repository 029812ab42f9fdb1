import { asSeen } from "../ai-safety/in-plain-sight.ts";

/** One text for all names that read the same: a Mac writes "ä" as two characters, and has a blank of its own before "PM". */
export function alike(name: string): string {
  return asSeen(name).normalize("NFC").replace(/\s/gu, " ");
}
