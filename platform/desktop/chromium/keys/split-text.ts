/**
 * The text in pieces that Chromium's pipe takes many times faster than the whole. Pages run this function too. No sign
 * is cut in two: halves would not arrive.
 */
export function splitText(text: string): string[] {
  const pieces: string[] = [];
  let start = 0;
  do {
    let end = start + 0x10000;
    const last = text.charCodeAt(end - 1);
    if (last >= 0xd800 && last < 0xdc00) end++;
    pieces.push(text.slice(start, end));
    start = end;
  } while (start < text.length);
  return pieces;
}
