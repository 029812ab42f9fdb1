/** The next or last entry before it; without a current one, the first. */
export function stepFrom<Entry>(
  entries: readonly Entry[],
  isCurrent: (entry: Entry) => boolean,
  step: 1 | -1,
): Entry | undefined {
  const current = entries.findIndex(isCurrent);
  const index = current === -1 ? 0 : current + step;
  return entries[Math.max(0, Math.min(index, entries.length - 1))];
}
