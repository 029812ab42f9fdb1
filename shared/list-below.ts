const maxNames = 5;
const maxNameLength = 80;

/** For a question about things that have names: it stays readable, however many there are. */
export function listBelow(title: string, names: readonly string[]): string {
  const shown = names.slice(0, maxNames).map((name) => name.slice(0, maxNameLength));
  if (names.length > maxNames) shown.push("…");
  return [title, ...shown].join("\n");
}
