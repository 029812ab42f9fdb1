import { all, create } from "mathjs";

const math = create(all ?? {});
const evaluate = math.evaluate.bind(math);
const format = math.format.bind(math);

function refuse() {
  throw new Error("Not in a sum");
}

// What would change the evaluator for later sums, or hand it more code.
const closed = ["import", "createUnit", "evaluate", "parse", "simplify", "derivative"];
math.import(Object.fromEntries(closed.map((name) => [name, refuse])), { override: true });

/** Null for what is no sum, or whose result says nothing new. */
export function evaluateMath(typed: string): string | null {
  const expression = typed.replace(/^[\s=]+|[\s=]+$/g, "");
  try {
    const value: unknown = expression ? evaluate(expression) : null;
    if (value === undefined || value === null || typeof value === "function") return null;
    const result = formatMathResult(value);
    return [expression, typed, ""].includes(result) ? null : result;
  } catch {
    return null;
  }
}

function formatMathResult(value: unknown): string {
  const isWhole = typeof value === "number" && Number.isInteger(value);
  if (isWhole && Math.abs(value) < 1e21) return String(BigInt(value));
  // A sum of money is exact to the cent, while "6.2137 miles" says enough. But no digit before the point becomes a 0.
  const written = math.isUnit(value) ? format(value, { notation: "fixed", precision: 0 }) : "";
  const [whole] = /\d+/.exec(written) ?? [];
  const precision = whole ? Math.max(5, Math.min(whole.length, 15)) : 12;
  return format(value, { notation: "auto", precision, lowerExp: -9, upperExp: 15 });
}
