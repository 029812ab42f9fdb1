const closedEnding = "-closed";

/** The same files under a further origin, whose documents load nothing of other sites. */
export function closedHostOf(name: string): string {
  return name + closedEnding;
}

export function isClosedHost(name: string): boolean {
  return name.endsWith(closedEnding);
}

/** The name of the host that has the same files and closes nothing. */
export function openHostOf(name: string): string {
  return isClosedHost(name) ? name.slice(0, -closedEnding.length) : name;
}

/** A document may work with all that lies beside it, and tells nobody of it. */
export const closedPolicy =
  "default-src 'self' 'unsafe-inline' 'unsafe-eval' data: blob:; base-uri 'self'; form-action 'self'";
