/**
 * The text by which a page runs one of our functions, which can use its arguments and what every page has, but
 * nothing of its own file.
 */
export function scriptOf<Args extends unknown[]>(
  run: (...args: Args) => unknown,
  ...args: Args
): string {
  const values = args.map((value) => JSON.stringify(value) ?? "undefined").join();
  // Build tools wrap inner functions in a helper that keeps their names.
  return `(() => { const __name = (named) => named; return (${run})(${values}) })()`;
}
