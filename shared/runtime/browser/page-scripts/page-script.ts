/** A page gets the text of our functions alone, so these use nothing of their own files. */
export function pageScript(expression: string): string {
  // Build tools wrap inner functions in a helper that keeps their names.
  return `(() => { const __name = (named) => named; return ${expression} })()`;
}
