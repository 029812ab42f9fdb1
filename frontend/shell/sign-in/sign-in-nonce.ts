/** By this a page knows the answer to its own request. */
export function isSignInNonce(value: unknown): value is string {
  return typeof value === "string" && /^[\w-]{16,128}$/.test(value);
}
