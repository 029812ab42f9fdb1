/** By which the desktop program of an environment opens its links. */
export function schemeOf(env: string): string {
  return env === "prod" ? "tovane" : `tovane-${env}`;
}
