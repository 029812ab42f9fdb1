/** A desktop program registers one of them, and every client reads all. */
const ownSchemes = ["tovane:", "tovane-dev:", "tovane-local:"];

/** The scheme that the desktop program of an environment registers. */
export function schemeOf(env: string): string {
  return env === "prod" ? "tovane" : `tovane-${env}`;
}

export function hasOwnScheme(url: URL): boolean {
  return ownSchemes.includes(url.protocol);
}
