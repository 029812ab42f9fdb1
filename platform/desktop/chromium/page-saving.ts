import { STATUS_CODES } from "node:http";
import type { Protocol } from "devtools-protocol";
import type { Download } from "../contract.ts";
import type { ChromiumHost } from "./host.ts";
import { scriptOf } from "./injected.ts";
import type { ChromiumPage } from "./page.ts";

type Answer = Protocol.Fetch.RequestPausedEvent;

/** Saves whatever lies at an address. */
export class PageSaving {
  /** Set in the page that loads it: its next document is a file, whatever the site says. */
  private refuse: ((reason: Error) => void) | null = null;

  constructor(
    private readonly host: ChromiumHost,
    private readonly page: ChromiumPage,
  ) {}

  get isOn(): boolean {
    return this.refuse !== null;
  }

  /** Another page loads it, which nobody sees: this one could ask the user whether to leave it. */
  async save(url: string, referrer: string): Promise<Download> {
    // Such an address holds in the page alone.
    if (url.startsWith("blob:")) return this.saveOwn(url);
    const { options, place } = this.page;
    const { partition, isOrdinary } = options;
    const view = this.host.windows.createView(place.window, {
      role: "file",
      partition,
      isOrdinary,
    });
    try {
      const { saving } = view.page;
      const file = await (url.startsWith("data:")
        ? saving.saveData(url)
        : saving.load(url, referrer));
      this.page.fire("download", file);
      return file;
    } finally {
      if (!view.page.isDestroyed()) view.page.close();
    }
  }

  private load(url: string, referrer: string): Promise<Download> {
    return new Promise((resolve, reject) => {
      this.refuse = reject;
      this.page.on("download", resolve);
      this.page.on("destroyed", () => reject(new Error("The window has closed meanwhile.")));
      // That the load is cut short is what is wanted. Any other end has been told by the answer.
      this.page.loads.load(url, referrer).catch(() => {});
    });
  }

  /** The page that wants it need not be the one in view, whose scripts would see it. */
  private async saveData(url: string): Promise<Download> {
    await this.page.loads.load("about:blank");
    return this.saveOwn(url);
  }

  private async saveOwn(url: string): Promise<Download> {
    const [frame] = await this.page.frames();
    return new Promise((resolve, reject) => {
      const stopListening = this.page.on("download", (file) => {
        stopListening();
        resolve(file);
      });
      frame?.executeJavaScript(scriptOf(pressLink, url), true).catch(reject);
    });
  }

  /** Null when the page must not get it. */
  change(answer: Answer): Partial<Protocol.Fetch.ContinueResponseRequest> | null {
    const { responseStatusCode: status = 0, responseErrorReason, request } = answer;
    // The request goes on to another address.
    if (status >= 300 && status < 400) return {};
    const failure = responseErrorReason ?? (status >= 400 && `${status} ${STATUS_CODES[status]}`);
    if (failure) {
      this.refuse?.(new Error(`${request.url}: ${failure}`));
      return null;
    }
    const isDisposition = ({ name }: { name: string }) =>
      name.toLowerCase() === "content-disposition";
    const { responseHeaders = [] } = answer;
    const told = responseHeaders.find(isDisposition)?.value ?? "";
    const value = `attachment${/;.*/s.exec(told)?.[0] ?? ""}`;
    const others = responseHeaders.filter((header) => !isDisposition(header));
    const headers = [...others, { name: "Content-Disposition", value }];
    return { responseCode: status, responseHeaders: headers };
  }
}

function pressLink(url: string) {
  const link = document.createElement("a");
  link.href = url;
  link.download = "";
  link.click();
}
