import { buildHelpers } from "../../key-rule.ts";

/**
 * The text by which a page runs one of our functions. Such a function can use its arguments and the
 * page's own globals, but nothing of the file that it stands in.
 */
export function scriptOf<Args extends unknown[]>(
  run: (...args: Args) => unknown,
  ...args: Args
): string {
  const values = args.map((value) => JSON.stringify(value) ?? "undefined").join();
  return `(() => { ${buildHelpers}; return (${run})(${values}) })()`;
}
