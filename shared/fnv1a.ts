const prime = 16_777_619;
const offsetBasis = 2_166_136_261;

/** The 32-bit FNV-1a hash of a text's code units. Another start gives another hash of the same text. */
export function fnv1a(text: string, start = offsetBasis): number {
  let hash = start;
  for (let index = 0; index < text.length; index++) {
    hash = Math.imul(hash ^ text.charCodeAt(index), prime) >>> 0;
  }
  return hash;
}
