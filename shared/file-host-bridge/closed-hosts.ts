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

/** With which a file host sends a file. Where a frame shows it, `shownAs` is its type. */
export function filePolicy(host: string, pageOrigins: readonly string[], shownAs: string | null) {
  const framed = `frame-ancestors 'self' ${pageOrigins.join(" ")}`;
  if (!isClosedHost(host)) return framed;
  // The document of another frame would read what this one has gone on to.
  const isOnlyRead = shownAs && !shownAs.includes("html");
  return `${closedPolicy}; ${framed}${isOnlyRead ? "; sandbox" : ""}`;
}

/** A module can import JSON, and some browsers take that for a script. */
export function fileTypeAt(host: string, type: string): string {
  return isClosedHost(host) && /json/.test(type) ? "text/plain; charset=utf-8" : type;
}
