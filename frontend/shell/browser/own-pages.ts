import { matchPatterns } from "#shared/url/match-pattern.ts";
import { isLoopbackHost, parseUrl } from "#shared/url/own-addresses.ts";
import type { Shell } from "../shell.ts";
import type { ShellEnvironment } from "../start/environment.ts";
import { serviceUrl, shellPageUrl } from "../windows/loading/shell-page-url.ts";

/** Each name of this machine leads there, and whoever is let in can do what the user can. */
export function ownServers({ debugServer, environment }: Shell): string[] {
  const { debugPort, debugServerPort } = environment;
  const ports = [debugServer?.port ?? debugServerPort, debugPort].filter((port) => port !== null);
  const pages = pageAddresses(environment).flatMap((url) => {
    const { protocol, hostname, port } = new URL(url);
    // Other names below "localhost" are those of sites. By the first one the whole service answers.
    const own = ["samples.localhost", "localhost", "127.0.0.1", "[::1]"];
    const names = isLoopbackHost(hostname) ? own : [hostname];
    return names.map((name) => `${protocol}//${name}${port && `:${port}`}/*`);
  });
  return [...ports.map((port) => `*://*:${port}/*`), ...pages];
}

/** `npm run dev` passes on what it is asked, at the port behind the service's own. The program may come from either. */
function pageAddresses(environment: ShellEnvironment): string[] {
  const servicePort = Number(environment.variables.SERVICE_PORT || 4680);
  return [serviceUrl(environment), shellPageUrl(environment)].flatMap((address) => {
    const other = new URL(address);
    const port = Number(other.port);
    if (!port || !isLoopbackHost(other.hostname)) return address;
    other.port = String(port === servicePort + 1 ? servicePort : port + 1);
    return [address, other.href];
  });
}

/** Whether an address leads to one of these servers. */
export function isOwnPage(shell: Shell, url: unknown): boolean {
  return matchPatterns(ownServers(shell)).test(`${parseUrl(String(url))?.origin}/`);
}
