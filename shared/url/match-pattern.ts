/**
 * Chrome's patterns for addresses, such as `https://*.example.com/path/*`, as one regular expression. What is no pattern
 * matches nothing. A fragment of the address does not count, and has to be gone from it.
 */
export function matchPatterns(patterns: readonly unknown[]): RegExp {
  const sources = patterns.map(sourceOf).filter((source) => source !== null);
  return new RegExp(sources.length ? `^(?:${sources.join("|")})$` : "(?!)");
}

/** With `*` for any text and `?` for one letter. */
export function matchGlob(glob: string): RegExp {
  return new RegExp(`^${escaped(glob).replaceAll("\\*", ".*").replaceAll("\\?", ".")}$`, "s");
}

export function withoutFragment(url: string): string {
  return url.split("#", 1)[0] ?? "";
}

function sourceOf(pattern: unknown): string | null {
  // A list with one text in it would pass for that.
  if (typeof pattern !== "string") return null;
  if (pattern === "<all_urls>") return "(?:https?|file)://.*";
  const parts = /^(\*|https?|file):\/\/(\*|\[[^\]/]+\]|(?:\*\.)?[^/*:]+)?(:\d+|:\*)?(\/.*)$/.exec(
    pattern,
  );
  if (!parts) return null;
  const [, scheme = "", host = "", port = "", path = ""] = parts;
  if ((scheme === "file") !== (host === "")) return null;
  const hostSource = escaped(host.toLowerCase())
    .replace(/^\\\*\\\./, "(?:[^/:]+\\.)?")
    .replace(/^\\\*$/, "(?:[^/:]+|\\[[^/]+\\])");
  const portSource = port === "" || port === ":*" ? "(?::\\d+)?" : port;
  const address = host && hostSource + portSource;
  const pathSource = escaped(path).replaceAll("\\*", ".*");
  return `${scheme === "*" ? "https?" : scheme}://${address}${pathSource}`;
}

const escaped = (text: string) => text.replace(/[.*+?^${}()|[\]\\]/g, "\\$&");
