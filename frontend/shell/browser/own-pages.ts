import { matchPatterns } from "#shared/url/match-pattern.ts";
import { isLoopbackHost, parseUrl } from "#shared/url/own-addresses.ts";
import type { Shell } from "../shell.ts";
import { serviceUrl, shellPageUrl } from "../windows/loading/shell-page-url.ts";

/** Each name of this machine leads there, and whoever is let in can do what the user can. */
export function ownServers({ debugServer, environment }: Shell): string[] {
  const { debugPort, debugServerPort } = environment;
  const ports = [debugServer?.port ?? debugServerPort, debugPort].filter((port) => port !== null);
  const pages = [serviceUrl(environment), shellPageUrl(environment)].flatMap((url) => {
    const { protocol, hostname, port } = new URL(url);
    // Other names below "localhost" are those of sites. By the first one the whole service answers.
    const own = ["samples.localhost", "localhost", "127.0.0.1", "[::1]"];
    const names = isLoopbackHost(hostname) ? own : [hostname];
    return names.map((name) => `${protocol}//${name}${port && `:${port}`}/*`);
  });
  return [...ports.map((port) => `*://*:${port}/*`), ...pages];
}

/** Whether an address leads to one of these servers. */
export function isOwnPage(shell: Shell, url: unknown): boolean {
  return matchPatterns(ownServers(shell)).test(`${parseUrl(String(url))?.origin}/`);
}
