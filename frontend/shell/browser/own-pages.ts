import { matchPatterns } from "#shared/url/match-pattern.ts";
import { isLoopbackHost, parseUrl } from "#shared/url/own-addresses.ts";
import type { Shell } from "../shell.ts";
import type { ShellEnvironment } from "../start/environment.ts";
import { serviceUrl, shellPageUrl } from "../windows/loading/shell-page-url.ts";

/** Each name of this machine leads there, and whoever is let in can do what the user can. */
export function ownServers({ debugServer, environment }: Shell): string[] {
  const { debugPort, debugServerPort } = environment;
  const ports = [debugServer?.port ?? debugServerPort, debugPort].filter((port) => port !== null);
  const pages = [serviceUrl(environment), shellPageUrl(environment)].flatMap((url) => {
    const { protocol, hostname, port } = new URL(url);
    // Other names below "localhost" are those of sites.
    const names = isLoopbackHost(hostname) ? ["localhost", "127.0.0.1", "[::1]"] : [hostname];
    const places = isLoopbackHost(hostname) && port ? bothPorts(Number(port), environment) : [port];
    return places.flatMap((port) =>
      names.map((name) => `${protocol}//${name}${port && `:${port}`}/*`),
    );
  });
  return [...ports.map((port) => `*://*:${port}/*`), ...pages];
}

/** That of the service, and the next one, where `npm run dev` passes on what it is asked. The program may come from either. */
function bothPorts(port: number, { variables }: ShellEnvironment): number[] {
  const isNext = port === Number(variables.SERVICE_PORT || 4680) + 1;
  return isNext ? [port - 1, port] : [port, port + 1];
}

/** Whether an address leads to one of these servers. */
export function isOwnPage(shell: Shell, url: unknown): boolean {
  return matchPatterns(ownServers(shell)).test(`${parseUrl(String(url))?.origin}/`);
}
