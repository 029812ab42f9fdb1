/** The first of "Name", "Name 2", "Name 3" … that nothing has. An ending such as ".txt" stays at the end. */
export function firstFreeName(
  name: string,
  isTaken: (name: string) => boolean,
  ending = "",
): string {
  let free = name + ending;
  for (let number = 2; isTaken(free); number++) free = `${name} ${number}${ending}`;
  return free;
}

/** "notes.txt" becomes "notes" and ".txt". A name such as ".env" has no ending. */
export function splitName(name: string): [stem: string, ending: string] {
  const [, stem = name, ending = ""] = /^(.+?)(\.[^.]*)?$/.exec(name) ?? [];
  return [stem, ending];
}
