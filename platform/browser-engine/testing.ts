import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import type { DesktopHost, HostOptions, WebContents } from "#platform/desktop/contract.ts";
import { startChromiumHost } from "#platform/desktop/index.ts";
import { createMemoryHost } from "#platform/desktop/memory/host.ts";

/** A host for the suite, and what sites and their users do in its pages. */
export interface Stage {
  host: DesktopHost;
  /** Of the site that the suite visits. */
  addressOf(path: string): string;
  follow(page: WebContents, url: string): Promise<void>;
  /** Names another address without loading it. */
  push(page: WebContents, url: string): Promise<void>;
  /** The page opens a window of its own will, or because the user has pressed its link. */
  openWindow(page: WebContents, url: string, isPressed: boolean): Promise<void>;
  kill(page: WebContents): Promise<void>;
}

export function memoryStage(): Stage {
  const host = createMemoryHost();
  return {
    host,
    addressOf: (path) => `http://one.example${path}`,
    follow: (page, url) => page.loadURL(url),
    async push(page, url) {
      host.fire(page, "did-navigate-in-page", url);
    },
    async openWindow(page, url, isPressed) {
      host.askForWindow(page, { url, isPressed, disposition: "background-tab" });
    },
    async kill(page) {
      host.fire(page, "render-process-gone", { reason: "killed", exitCode: 9 });
    },
  };
}

/** Real pages of a site on this machine. */
export function chromiumStage(options: HostOptions, pages: Record<string, string>): Stage {
  const host = startChromiumHost(options);
  const site = createServer(({ url = "" }, response) => {
    if (url === "/slow") return;
    const page = pages[url] ?? `<title>${url}</title>`;
    response.writeHead(200, { "Content-Type": "text/html" }).end(page);
  });
  site.listen(0, "127.0.0.1").unref();
  const run = (page: WebContents, code: string) => page.executeJavaScript(`void (${code})`);
  return {
    host,
    addressOf: (path) => `http://one.localhost:${(site.address() as AddressInfo).port}${path}`,
    follow: async (page, url) => {
      await run(page, `location.href = ${JSON.stringify(url)}`);
    },
    async push(page, url) {
      await run(page, `history.pushState(null, "", ${JSON.stringify(url)})`);
    },
    async openWindow(page, url, isPressed) {
      if (!isPressed) return void (await run(page, `open(${JSON.stringify(url)})`));
      const style = "position: fixed; inset: 0; z-index: 9";
      const link = `<a href="${url}" target="_blank" style="${style}">Link</a>`;
      await run(page, `document.body.innerHTML = ${JSON.stringify(link)}`);
      if (!page.debugger.isAttached()) page.debugger.attach();
      for (const type of ["mousePressed", "mouseReleased"]) {
        const press = { type, x: 50, y: 50, button: "left", clickCount: 1 };
        await page.debugger.send("Input.dispatchMouseEvent", press);
      }
    },
    async kill(page) {
      while (!page.getOSProcessId()) await new Promise((resolve) => setTimeout(resolve, 20));
      process.kill(page.getOSProcessId(), "SIGKILL");
    },
  };
}
