/**
 * Browsers refuse schemes of our own, so the desktop program's pages see them as origins that only
 * the program answers: `app://tovane/x` is `https://tovane.shell.invalid/x` there. The program
 * itself uses the scheme everywhere.
 */
const domains: Record<string, string> = {
  app: "shell.invalid",
  "tovane-local": "local.invalid",
  "tovane-mount": "mount.invalid",
  "chrome-extension": "extension.invalid",
};

/** What the hosts of such addresses end with. */
export const programDomains = Object.values(domains);

/** The address that a page uses for something that the desktop program serves. */
export function schemeUrl(scheme: string, host: string, path = "/"): string {
  const domain = domains[scheme];
  if (!domain) throw new Error(`Pages cannot open addresses of the scheme "${scheme}".`);
  return `https://${host}.${domain}${path.startsWith("/") ? "" : "/"}${path}`;
}

/** The same address as pages see it; any other address stays as it is. */
export function toPageUrl(url: string): string {
  const [, scheme = "", host = "", rest = ""] = /^([\w.+-]+):\/\/([^/?#]*)(.*)$/s.exec(url) ?? [];
  return Object.hasOwn(domains, scheme) ? schemeUrl(scheme, host, rest) : url;
}

/** The same address with its scheme; any other address stays as it is. */
export function fromPageUrl(url: string): string {
  const [, host = "", domain = "", rest = ""] =
    /^https:\/\/([^/?#]+?)\.(\w+\.invalid)([/?#].*)?$/s.exec(url) ?? [];
  const scheme = Object.keys(domains).find((name) => domains[name] === domain);
  return scheme ? `${scheme}://${host}${rest}` : url;
}
