/*
 * Builds a whole shell on an in-memory host, so that tests can drive windows, pages and their
 * calls without a real desktop. `testShell` makes the host and the shell, and `servingShell` adds
 * the routes and a way to open windows. Each opened window comes with the bridge its page would
 * see, whose calls travel through the host's transport to the registered handlers. What the shell
 * does to the host is recorded there, and the helpers at the end read it back. The clean-up hooks
 * tie these helpers to a running test.
 */
import { rmSync } from "node:fs";
import { onTestFinished, vi } from "vitest";
import { createBrowserEngine } from "#platform/browser-engine/index.ts";
import type { HostOptions, WebContents } from "#platform/desktop/contract.ts";
import { createMemoryHost } from "#platform/desktop/index.ts";
import type { MemoryHost } from "#platform/desktop/memory/host.ts";
import type { ComputerBridge } from "#shared/types/daemon.ts";
import type { ShellBridge } from "#shared/types/shell-bridge.ts";
import { registerAccountsIpc } from "./accounts/accounts-ipc.ts";
import { installBridge } from "./bridge/install-bridge.ts";
import { registerDaemonIpc } from "./daemon/daemon-ipc.ts";
import type { RunDeviceProgram } from "./daemon/device-program.ts";
import { registerOnePasswordNudgeIpc } from "./extensions/one-password-nudge.ts";
import { registerAppIdentityIpc } from "./ipc/app-identity.ts";
import { registerWindowIndependentIpc } from "./ipc/program-routes.ts";
import { registerQuitIpc } from "./ipc/quit-routes.ts";
import { registerRoutes } from "./ipc/register-routes.ts";
import { registerPageKeys } from "./keys/page-keys.ts";
import { Shell } from "./shell.ts";
import { readEnvironment, type Variables } from "./start/environment.ts";
import { PageServer } from "./windows/loading/page-server.ts";
import type { ShellWindowOptions } from "./windows/shell-window.ts";

/** Tests run the bridges themselves. */
const noBridges = { client: "", overlay: "", ambient: "" };

/** A shell on the host's twin, without windows or routes: a local, unpackaged one unless told. */
export function testShell({
  variables,
  runDevice = async () => null,
  platform = "linux",
  ...options
}: Partial<HostOptions> & {
  variables?: Variables;
  runDevice?: RunDeviceProgram;
  platform?: string;
} = {}) {
  // The options come last, so a test may also ask for a packaged host.
  const host = createMemoryHost({ isPackaged: false, ...options });
  const home = host.app.getPath("home");
  // The home directory is on the real disk, so it is removed when the test finishes, whether it
  // passed or not.
  onTestFinished(() => rmSync(home, { recursive: true, force: true }));
  const { TOVANE_ENV = "local" } = variables ?? {};
  const environment = readEnvironment({
    isPackaged: host.app.isPackaged,
    buildEnv: { TOVANE_ENV },
    argv: options.argv ?? [],
    platform,
    variables: {
      TOVANE_ENV,
      TOVANE_HOME: home,
      TOVANE_DEBUG_SERVER_PORT: "0",
      ...variables,
    },
  });
  // The second callback returns a promise that never settles, so whatever awaits it stays pending
  // for the whole test.
  const pageServer = new PageServer(
    async () => "own",
    () => new Promise(() => {}),
  );
  // The shell runs on the host's clock, the one that tests move with `host.clock.advance`.
  const shell = new Shell(
    host,
    environment,
    host.clock,
    noBridges,
    pageServer,
    runDevice,
    createBrowserEngine,
  );
  return { host, shell };
}

/** Lets the loads that have begun on the twin come to their end. */
export function settle(): Promise<void> {
  // `setImmediate` fires after the promise callbacks that are already queued, including those they
  // queue in turn. Work that waits for a further timer or for input and output may need another
  // round.
  return new Promise((resolve) => setImmediate(resolve));
}

/** A shell that answers the calls of pages. */
export function servingShell(options?: Parameters<typeof testShell>[0]) {
  const { host, shell } = testShell(options);
  registerDaemonIpc(shell);
  registerQuitIpc(shell);
  registerOnePasswordNudgeIpc(shell);
  shell.updates.registerUpdateIpc();
  registerWindowIndependentIpc(shell);
  registerPageKeys(shell);
  registerRoutes(shell);
  registerAccountsIpc(shell);
  registerAppIdentityIpc(shell);

  /** What the page finds on its `window` once the bridge has run. It needs a document. */
  const bridgeOf = (page: WebContents) => {
    // A fresh object for each call, so that the bridges of two pages never overwrite each other.
    const exposed: Record<string, unknown> = {};
    const expose = (name: string, value: unknown) => Object.assign(exposed, { [name]: value });
    const facts = {
      platform: "linux",
      build: 1,
      daemonLaunched: false,
      profileName: null,
      hasAmbientWindow: true,
    };
    // The transport belongs to this page, which is how a handler can tell the calling window from
    // the sender.
    const scope = { transport: host.transportOf(page), expose, pathForFile: () => "" };
    installBridge(scope, facts);
    return exposed as { tovane: WholeBridge; tovaneComputer: ComputerBridge };
  };

  const openWindow = async (options?: Partial<ShellWindowOptions>) => {
    const shellWindow = shell.registry.create({ tovaneEnv: "local", ...options });
    const { id, window } = shellWindow;
    // The load begun by `create` gets its turn before the bridge is installed and the test goes
    // on.
    await settle();
    const transport = host.transportOf(window.page);
    return { id, window, shellWindow, transport, ...bridgeOf(window.page) };
  };

  return { host, shell, bridgeOf, openWindow };
}

/**
 * Removes the optional marks from the bridge, so tests can call its members without checking for
 * each. Members that are functions stay as they are, and in groups of members each one becomes
 * required.
 */
type WholeBridge = { [Name in keyof ShellBridge]-?: Whole<NonNullable<ShellBridge[Name]>> };
type Whole<Family> = Family extends (...values: never[]) => unknown ? Family : Required<Family>;

/** Of each call by this name that the shell has made on the host. */
export function argumentsOf(host: MemoryHost, name: string): unknown[][] {
  // Covers the host's whole record in call order, including what the set-up of the test caused.
  return host.calls.filter((call) => call.name === name).map(({ args }) => args);
}

/** The links that have gone to pages. */
export function linksSentBy(host: MemoryHost): string[] {
  // The arguments of `send` are the channel and then the payload.
  return argumentsOf(host, "send")
    .filter(([channel]) => channel === "browser:openFromOS")
    .map(([, payload]) => (payload as { url: string }).url);
}

/** Collects the warnings and errors of this test in place of the console. */
export function printedLines(): string[] {
  // The array is returned while still empty and fills as lines are printed, so it is to be read
  // after the code under test has run. Each call becomes one entry, its values joined by spaces.
  const lines: string[] = [];
  for (const name of ["warn", "error"] as const) {
    const spy = vi.spyOn(console, name).mockImplementation((...values) => {
      lines.push(values.join(" "));
    });
    onTestFinished(() => spy.mockRestore());
  }
  return lines;
}
