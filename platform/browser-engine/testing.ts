import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { createServer, type RequestListener } from "node:http";
import { createServer as createSecureServer } from "node:https";
import type { AddressInfo } from "node:net";
import type { ExtensionHooks } from "#platform/browser-engine/contract.ts";
import type { ChromiumPage } from "#platform/desktop/chromium/pages/page.ts";
import type { DesktopHost, HostOptions, WebContents } from "#platform/desktop/contract.ts";
import { startChromiumHost } from "#platform/desktop/index.ts";
import { createMemoryHost } from "#platform/desktop/memory/host.ts";

/** A host for the suite, and what sites and their users do in its pages. */
export interface Stage {
  host: DesktopHost;
  /** Of the site that the suite visits. */
  addressOf(path: string): string;
  secureAddressOf(path: string): string;
  follow(page: WebContents, url: string): Promise<void>;
  /** Names another address without loading it. */
  push(page: WebContents, url: string): Promise<void>;
  /** The page opens a window of its own will, or because the user has pressed its link. */
  openWindow(page: WebContents, url: string, isPressed: boolean): Promise<void>;
  /** The page saves a file of the site, which arrives once this is resolved. */
  save(page: WebContents, path: string, arrival: Promise<void>): Promise<void>;
  kill(page: WebContents): Promise<void>;
  /** Without end. */
  hang(page: WebContents): void;
  /** Whether the page gets what it asks for. */
  load(page: WebContents, url: string): Promise<boolean>;
}

/** For a suite that installs none. */
export const noExtensions: ExtensionHooks = {
  isStore: () => false,
  storeHost: "store.localhost",
  ownServers: [],
  loadRuntime: () => Promise.reject(new Error("There is no runtime here")),
  resolveExtensionPath: async ({ extensionPath }) => extensionPath,
  storageFolder: () => "",
  forwardUnknownApi: async () => undefined,
  onActionChanged: () => {},
  restingTabs: () => [],
  activeTabId: () => null,
};

/** What the site has in a file. */
export const contentOf = (path: string) => `The file ${path}`;

export function memoryStage(): Stage {
  const host = createMemoryHost();
  return {
    host,
    addressOf: (path) => `http://one.example${path}`,
    secureAddressOf: (path) => `https://one.example${path}`,
    follow: (page, url) => page.loadURL(url),
    async push(page, url) {
      host.fire(page, "did-navigate-in-page", url, false);
    },
    async openWindow(page, url, isPressed) {
      const opened = isPressed ? "opened" : undefined;
      host.askForWindow(page, { url, isPressed, disposition: "background-tab", opened });
    },
    async save(page, path, arrival) {
      const name = path.slice(1);
      const file = host.download(page, `http://one.example${path}`, name, contentOf(path));
      void arrival.then(() => file.end(true));
    },
    async kill(page) {
      host.fire(page, "render-process-gone", { reason: "killed", exitCode: 9 });
    },
    hang: (page) => host.fire(page, "unresponsive"),
    load: (page, url) => host.load(page, { url, type: "fetch" }),
  };
}

/** Real pages of a site on this machine, which is any name below "localhost". */
export function chromiumStage(
  options: HostOptions,
  userData: string,
  pages: Record<string, string>,
): Stage {
  const host = startChromiumHost(options);
  host.app.setUserDataPath(userData);
  // Nobody vouches for the site.
  host.app.setSwitch("ignore-certificate-errors");
  const arrivals = new Map<string, Promise<void>>();
  const answer: RequestListener = async ({ url = "" }, response) => {
    if (url === "/slow") return;
    const arrival = arrivals.get(url);
    response.writeHead(200, { "Content-Type": arrival ? "application/zip" : "text/html" });
    if (arrival) response.write(contentOf(url));
    await arrival;
    response.end(arrival ? "" : (pages[url] ?? `<title>${url}</title>`));
  };
  const site = createServer(answer).listen(0, "127.0.0.1").unref();
  const secureSite = createSecureServer(makeCertificate(userData), answer);
  secureSite.listen(0, "127.0.0.1").unref();
  const portOf = (server: typeof site) => (server.address() as AddressInfo).port;
  const run = (page: WebContents, code: string) => page.executeJavaScript(`void (${code})`);
  return {
    host,
    addressOf: (path) => `http://one.localhost:${portOf(site)}${path}`,
    secureAddressOf: (path) => `https://one.localhost:${portOf(secureSite)}${path}`,
    follow: async (page, url) => {
      await run(page, `location.href = ${JSON.stringify(url)}`);
    },
    async push(page, url) {
      await run(page, `history.pushState(null, "", ${JSON.stringify(url)})`);
    },
    async openWindow(page, url, isPressed) {
      if (!isPressed) return void (await run(page, `open(${JSON.stringify(url)})`));
      const style = "position: fixed; inset: 0; z-index: 9";
      const link = `<a href="${url}" target="_blank" rel="opener" style="${style}">Link</a>`;
      await run(page, `document.body.innerHTML = ${JSON.stringify(link)}`);
      if (!page.debugger.isAttached()) page.debugger.attach();
      for (const type of ["mousePressed", "mouseReleased"]) {
        const press = { type, x: 50, y: 50, button: "left", clickCount: 1 };
        await page.debugger.send("Input.dispatchMouseEvent", press);
      }
    },
    save(page, path, arrival) {
      arrivals.set(path, arrival);
      return this.follow(page, this.addressOf(path));
    },
    async kill(page) {
      while (!page.getOSProcessId()) await new Promise((resolve) => setTimeout(resolve, 20));
      process.kill(page.getOSProcessId(), "SIGKILL");
    },
    hang(page) {
      page.executeJavaScript("for (;;);").catch(() => {});
      // The host would say so by itself if somebody worked in the page.
      (page as ChromiumPage).fire("unresponsive");
    },
    load: (page, url) =>
      page.executeJavaScript(
        `fetch(${JSON.stringify(url)}).then(() => true, () => false)`,
      ) as Promise<boolean>,
  };
}

export function makeCertificate(folder: string) {
  const [keyout, out] = [`${folder}/key.pem`, `${folder}/certificate.pem`];
  const kind = ["-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:prime256v1", "-nodes"];
  const subject = ["-subj", "/CN=one.localhost/O=One"];
  execFileSync("openssl", ["req", ...kind, ...subject, "-keyout", keyout, "-out", out], {
    stdio: "ignore",
  });
  return { key: readFileSync(keyout), cert: readFileSync(out) };
}
