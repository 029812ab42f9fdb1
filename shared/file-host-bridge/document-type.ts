/** So much of a document a browser searches for the name of its encoding. */
export const encodingWithin = 1024;

/** A document is read in the encoding that it names, as from a disk, and as UTF-8 when it names none. */
export function documentType(beginning: string): string {
  const namesEncoding = /<meta\s[^>]*charset\s*=/i.test(beginning.slice(0, encodingWithin));
  return namesEncoding ? "text/html" : "text/html; charset=utf-8";
}
