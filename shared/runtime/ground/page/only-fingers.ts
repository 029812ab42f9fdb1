/** The keyboard is on the screen then: it covers what one reads, and has no other key for a new line. */
export function hasOnlyFingers(): boolean {
  return matchMedia("(any-pointer: coarse)").matches && !matchMedia("(any-pointer: fine)").matches;
}
