/**
 * What a page's build gives the markdown parser in place of the package `entities`: the browser has that
 * table already, and it is a quarter of the parser's download.
 *
 * Answers the characters for one reference such as "&copy;", and the reference itself for an unknown name.
 */
export function decodeHTMLStrict(reference: string): string {
  if (!/^&[a-z0-9]+;$/i.test(reference)) return reference;
  const field = document.createElement("textarea");
  field.innerHTML = reference;
  const decoded = field.textContent;
  // HTML also reads "&notes;" as "&not" and a rest, which markdown does not.
  return decoded !== ";" && decoded.endsWith(";") ? reference : decoded;
}
