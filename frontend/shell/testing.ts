import { rmSync } from "node:fs";
import { onTestFinished } from "vitest";
import type { HostOptions } from "#platform/desktop/contract.ts";
import { createMemoryHost } from "#platform/desktop/index.ts";
import { Shell } from "./shell.ts";
import { readEnvironment, type Variables } from "./start/environment.ts";

/** A shell on the host's twin, without windows or routes: a local, unpackaged one unless told. */
export function testShell({
  variables,
  ...options
}: Partial<HostOptions> & { variables?: Variables } = {}) {
  const host = createMemoryHost({ isPackaged: false, ...options });
  const home = host.app.getPath("home");
  onTestFinished(() => rmSync(home, { recursive: true, force: true }));
  const environment = readEnvironment({
    isPackaged: host.app.isPackaged,
    argv: [],
    platform: "linux",
    variables: { TOVANE_ENV: "local", TOVANE_HOME: home, ...variables },
  });
  return { host, shell: new Shell(host, environment, host.clock, "") };
}

/** Lets the loads that have begun on the twin come to their end. */
export function settle(): Promise<void> {
  return new Promise((resolve) => setImmediate(resolve));
}
