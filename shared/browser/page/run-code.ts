/**
 * Runs a model's code in a document, as an expression, a list of statements or the body of a function, and answers its
 * value as JSON. It uses nothing of this file, nor of the page kit: the site sees what runs among its own scripts.
 */
export async function runCode(code: string, element: Element | undefined): Promise<string> {
  const forms = [`(async (element) => (${code}\n))`, `(async (element) => { ${code}\n})`];
  // Without a word of what is meant, the last statement is the answer.
  if (!/\breturn\b|\bawait\b/.test(code)) forms.splice(1, 0, code);
  let value: unknown;
  for (const [index, form] of forms.entries()) {
    try {
      // biome-ignore lint/security/noGlobalEval: this is what was asked for
      value = globalThis.eval(form);
      if (form !== code)
        value = (value as (element: Element) => unknown)(element ?? document.documentElement);
      break;
    } catch (error) {
      if (!(error instanceof SyntaxError) || index === forms.length - 1) throw error;
    }
  }
  value = await value;
  if (typeof value === "function") value = await value(element ?? document.documentElement);
  if (value instanceof Element) return value.outerHTML;
  return JSON.stringify(value) ?? "undefined";
}
