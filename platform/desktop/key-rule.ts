import type { KeyRule } from "./contract.ts";

/**
 * The rule as pages get it: from its source text alone. What it uses around it is missing here as
 * it is there.
 */
export function isolateKeyRule(decide: KeyRule): KeyRule {
  return new Function(`${buildHelpers}; return (${decide})`)();
}

/** Build tools wrap inner functions in a helper that keeps their names. */
export const buildHelpers = "const __name = (named) => named";
