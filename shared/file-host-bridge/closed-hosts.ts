const closedEnding = "-closed";

/** The same files under a further origin, whose documents read none of them, and load nothing of other sites. */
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

/**
 * A document shows itself with the pictures, styles, scripts and fonts beside it. It reads nothing there, since no policy
 * keeps it from telling others: `RTCPeerConnection` asks none.
 */
export const closedPolicy = [
  "default-src 'self' 'unsafe-inline' 'unsafe-eval' data: blob:",
  ...["connect-src", "frame-src", "object-src"].map((reading) => `${reading} data: blob:`),
  "base-uri 'self'",
  "form-action 'self'",
].join("; ");

/**
 * Completes each answer of a file host, also one that says that there is no such file: in a frame without a policy, the
 * document of another one could do as it likes. `isShown` where a frame asks for it.
 */
export function applyPolicy(
  { headers }: Response,
  host: string,
  pageOrigins: readonly string[],
  isShown: boolean,
) {
  const policies = [`frame-ancestors 'self' ${pageOrigins.join(" ")}`];
  if (isClosedHost(host)) {
    const type = headers.get("Content-Type") ?? "";
    policies.unshift(closedPolicy);
    // The document of another frame would read what this one has gone on to.
    if (isShown && !type.includes("html")) policies.push("sandbox");
    // A module can import JSON, and some browsers take that for a script.
    if (type.includes("json")) headers.set("Content-Type", "text/plain; charset=utf-8");
  }
  headers.set("Content-Security-Policy", policies.join("; "));
  headers.set("X-Content-Type-Options", "nosniff");
}
