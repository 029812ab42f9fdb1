/*
 * Finds which Chromium browsers are installed and opens the pairing page in the one the client
 * names. Each call looks at the disk anew, so a browser removed since it was listed leads to the
 * system's own way of opening an address. The address is built before anything starts: a bad one
 * rejects the call, while a browser that fails to start is answered with `success: false`.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { toError } from "#shared/to-error.ts";
import type { ExtensionPairing, ExtensionPairingResult } from "#shared/types/other-browsers.ts";
import { exactServiceUrl, parseUrl } from "#shared/url/own-addresses.ts";
import type { Shell } from "../shell.ts";
import type { ShellEnvironment } from "../start/environment.ts";

/** One of the user's own browsers opens the page on which its extension is paired with a computer. */
export function registerBrowserPairingIpc({ calls, host, environment }: Shell) {
  calls.handle("shell:detectBrowsers", () => [...installedBrowsers(environment).keys()]);

  calls.handle<ExtensionPairing>(
    "shell:pairExtension",
    async (_, pairing): Promise<ExtensionPairingResult> => {
      const url = pairingUrl(pairing);
      const { browserName = "" } = pairing ?? {};
      const program = installedBrowsers(environment).get(browserName);
      // The tables have no entry for plain Chrome, so that name ends up here, as does a missing
      // one.
      if (!program) {
        await host.system.openExternal(url);
        return { success: true, mode: "open-external", browser: "Chrome" };
      }
      try {
        // Detached and without shared streams, so that the browser can outlive the shell.
        const browser = spawn(program, [url], { detached: true, stdio: "ignore" });
        // A program that cannot be started is mostly reported by an `error` event rather than a
        // throw. `once` rejects on that event, which leads to the `catch`.
        await once(browser, "spawn");
        // Otherwise the running browser would keep the shell's event loop alive.
        browser.unref();
        return { success: true, mode: "open-external", browser: browserName };
      } catch (error) {
        return { success: false, error: toError(error).message };
      }
    },
  );
}

/** The browsers of the Chromium family, by name, with the program of each. */
function installedBrowsers({ platform, variables }: ShellEnvironment): Map<string, string> {
  const local = variables.LOCALAPPDATA ?? "";
  const programs: Record<string, [name: string, program: string][]> = {
    darwin: [
      ["Brave", "/Applications/Brave Browser.app/Contents/MacOS/Brave Browser"],
      [
        "Chrome Canary",
        "/Applications/Google Chrome Canary.app/Contents/MacOS/Google Chrome Canary",
      ],
      ["Chromium", "/Applications/Chromium.app/Contents/MacOS/Chromium"],
      ["Edge", "/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge"],
      ["Vivaldi", "/Applications/Vivaldi.app/Contents/MacOS/Vivaldi"],
      ["Arc", "/Applications/Arc.app/Contents/MacOS/Arc"],
    ],
    win32: [
      ["Brave", "C:\\Program Files\\BraveSoftware\\Brave-Browser\\Application\\brave.exe"],
      ["Chrome Canary", `${local}\\Google\\Chrome SxS\\Application\\chrome.exe`],
      ["Edge", "C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe"],
      ["Vivaldi", `${local}\\Vivaldi\\Application\\vivaldi.exe`],
    ],
    linux: [
      ["Brave", "/usr/bin/brave-browser"],
      ["Chromium", "/usr/bin/chromium-browser"],
      ["Edge", "/usr/bin/microsoft-edge"],
      ["Vivaldi", "/usr/bin/vivaldi"],
    ],
  };
  // A platform without a table of its own goes by the Linux paths.
  const known = programs[platform] ?? programs.linux ?? [];
  return new Map(known.filter(([, program]) => existsSync(program)));
}

/** The service listens for the extension at the port after its own. */
function pairingUrl({ token, serverUrl = "", spaceName }: Partial<ExtensionPairing> = {}): string {
  const address = parseUrl(serverUrl);
  const isWeb = address?.protocol === "https:" || address?.protocol === "http:";
  if (!isWeb) throw new Error("The service has no address.");
  const query = new URLSearchParams({ token: token ?? "" });
  // Port 4680 gives `wsPort=4681`. A parsed URL has an empty port where it is the default of its
  // scheme, such as 443 for https, and then no `wsPort` is sent.
  if (address.port) query.set("wsPort", String(Number(address.port) + 1));
  if (spaceName) query.set("space", spaceName);
  return `${exactServiceUrl(serverUrl)}/extension-pair?${query}`;
}
