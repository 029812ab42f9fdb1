import { createPageKit, type PageKit } from "./page-kit.ts";
import { secretOf } from "./secret-fields.ts";
import { createTextReader } from "./text-reader.ts";

/**
 * The text by which a document runs one of our functions, which can use its input, the kit and what every page has, but
 * nothing of its own file.
 */
export function scriptFor<Input>(
  run: (kit: PageKit, input: Input) => unknown,
  input: Input,
  lastRef = 0,
): string {
  const given = JSON.stringify(input) ?? "undefined";
  // Build tools wrap inner functions in a helper that keeps their names.
  return `(() => { const __name = (named) => named;
    const kit = (${createPageKit})(${lastRef}, ${secretOf}, ${createTextReader});
    return (${run})(kit, ${given}) })()`;
}
