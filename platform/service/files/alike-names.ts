/** One text for all names that read the same: a Mac writes "ä" as two characters, and has a blank of its own before "PM". */
export function alike(name: string): string {
  return name.normalize("NFC").replace(/\s/gu, " ");
}
