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
