import { STATUS_CODES } from "node:http";
import type { Protocol } from "devtools-protocol";
import type { Download } from "../contract.ts";
import type { ChromiumPage } from "./page.ts";

type Answer = Protocol.Fetch.RequestPausedEvent;

/** Has a page save whatever lies at an address: once the answer calls itself a file, the page stays as it is. */
export class PageSaving {
  private refuse: ((reason: Error) => void) | null = null;

  constructor(private readonly page: ChromiumPage) {}

  /** The page's next document is meant. */
  get isOn(): boolean {
    return this.refuse !== null;
  }

  async save(url: string): Promise<Download> {
    let stopListening = () => {};
    const begun = new Promise<Download>((resolve, reject) => {
      this.refuse = reject;
      stopListening = this.page.on("download", resolve);
    });
    // That the load is cut short is what is wanted. Any other end has been told by the answer.
    this.page.loads.load(url).catch(() => {});
    return begun.finally(() => {
      this.refuse = null;
      stopListening();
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
