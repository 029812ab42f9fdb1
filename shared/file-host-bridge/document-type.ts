import { decodeSigns, encodingNamedIn } from "../sync/decode-text.ts";

/** So much of a document tells its type. */
export const documentStart = 65_536;

/** Browsers search it for the name of the encoding. */
const namedWithin = 1024;

/**
 * A document is read in the encoding that it names, as from a disk. One that names none, or UTF-8, shows the letters that an
 * editor has for it.
 */
export function documentType(document: Uint8Array): string {
  const named = encodingNamedIn(document.subarray(0, namedWithin));
  if (named && !/^utf/i.test(named)) return "text/html";
  const { encoding } = decodeSigns(document.subarray(0, documentStart), "utf-8", false);
  return `text/html; charset=${encoding}`;
}
