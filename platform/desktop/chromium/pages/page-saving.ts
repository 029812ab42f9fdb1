import { STATUS_CODES } from "node:http";
import type { Protocol } from "devtools-protocol";
import { attachmentNamed } from "#shared/url/attachment-header.ts";
import type { Download } from "../../contract.ts";
import type { ChromiumHost } from "../host.ts";
import { scriptOf } from "./injected.ts";
import type { ChromiumPage } from "./page.ts";

type Answer = Protocol.Fetch.RequestPausedEvent;

/** Saves whatever lies at an address. */
export class PageSaving {
  /** Set in the page that loads it: its next document is a file, whatever the site says. */
  private refuse: ((reason: Error) => void) | null = null;
  /** Where the user reads that the file comes from, if that is not where it lies. */
  source: string | null = null;
  /** For a file that is not to have the name that its site gives it. */
  private fileName = "";

  constructor(
    private readonly host: ChromiumHost,
    private readonly page: ChromiumPage,
  ) {}

  get isOn(): boolean {
    return this.refuse !== null;
  }

  /** Another page loads it, which nobody sees: this one could ask the user whether to leave it. */
  async save(url: string, referrer: string, fileName = ""): Promise<Download> {
    // Such an address holds in the page alone.
    if (url.startsWith("blob:")) return this.saveOwn(url, fileName);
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
        ? saving.loadData(url, fileName)
        : saving.load(url, referrer, fileName));
      this.page.fire("download", file);
      return file;
    } finally {
      if (!view.page.isDestroyed()) view.page.close();
    }
  }

  private async load(url: string, referrer: string, fileName: string): Promise<Download> {
    this.fileName = fileName;
    return new Promise((resolve, reject) => {
      this.refuse = reject;
      this.page.on("download", resolve);
      this.page.on("destroyed", () => reject(new Error("The window has closed meanwhile.")));
      // That the load is cut short is what is wanted. Any other end has been told by the answer.
      this.page.loads.load(url, referrer).catch(() => {});
    });
  }

  /** Chromium itself saves no such address of more than 2 MB. */
  private async loadData(url: string, fileName: string): Promise<Download> {
    this.source = url;
    const address = this.host.streamedAnswers.offer(await fetch(url));
    return this.load(address, "", fileName);
  }

  private async saveOwn(url: string, fileName: string): Promise<Download> {
    const [frame] = await this.page.frames();
    return new Promise((resolve, reject) => {
      const stopListening = this.page.on("download", (file) => {
        stopListening();
        resolve(file);
      });
      frame?.executeJavaScript(scriptOf(pressLink, url, fileName), true).catch(reject);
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
    const value = this.fileName
      ? attachmentNamed(this.fileName)
      : `attachment${/;.*/s.exec(told)?.[0] ?? ""}`;
    const others = responseHeaders.filter((header) => !isDisposition(header));
    const headers = [...others, { name: "Content-Disposition", value }];
    return { responseCode: status, responseHeaders: headers };
  }
}

function pressLink(url: string, fileName: string) {
  const link = document.createElement("a");
  link.href = url;
  link.download = fileName;
  link.click();
}
