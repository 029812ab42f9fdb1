import { fnv1a } from "../fnv1a.ts";

const seeds = [2_166_136_261, 2_654_435_769, 2_246_822_507, 3_266_489_909];

/**
 * An id that depends only on two texts, so that every device gives the same row the same id. It has
 * the form of a version 5 UUID, and is none.
 */
export function deterministicUuid(a: string, b: string): string {
  const text = `${a}:${b}`;
  const digits = seeds.map((seed) => fnv1a(text, seed).toString(16).padStart(8, "0")).join("");
  const variant = ((Number.parseInt(digits.slice(16, 18), 16) & 63) | 128).toString(16);
  return [
    digits.slice(0, 8),
    digits.slice(8, 12),
    `5${digits.slice(13, 16)}`,
    variant + digits.slice(18, 20),
    digits.slice(20),
  ].join("-");
}
