import { randomUUID } from "node:crypto";
import type { Protocol } from "devtools-protocol";
import type { DevToolsSession } from "#shared/device/chromium/devtools.ts";
import type { HostPageLink } from "../windows/host-page-link.ts";
import type { ChromiumPage } from "./page.ts";

/** Whoever wants to show such a window does so at once. On a busy machine that takes its time. */
const longestWaitMs = 10_000;

export const blankPage = "about:blank";

type Request = Protocol.Network.Request;

interface MadeWindow {
  targetId: string;
  leadsBack: boolean;
}

/** A window that a page has opened, and that nothing shows yet. */
export interface OpenedWindow {
  targetId: string;
  url: string;
  /** By which the host page knows it. */
  number: number;
}

/** The windows of pages' own making, until a view shows them: to their openers they are there from the start. */
export class OpenedWindows {
  /** By the page that has opened them. Its reports of them come in the same order. */
  private readonly made = new Map<string, MadeWindow[]>();
  private readonly waiting = new Map<
    string,
    OpenedWindow & { link: HostPageLink; partition: string }
  >();

  /** The windows that load as soon as they show, with the request that was refused. */
  private readonly beginning = new Map<string, Request | null>();
  /** What forms have sent to them, until the program asks in their place. */
  private readonly sent = new Map<string, Request>();

  followBrowser(browser: DevToolsSession) {
    browser.on("Target.targetCreated", ({ targetInfo }) => {
      const { targetId, openerId, openerFrameId, canAccessOpener: leadsBack } = targetInfo;
      if (!openerId || !openerFrameId) return;
      this.made.set(openerId, [...(this.made.get(openerId) ?? []), { targetId, leadsBack }]);
    });
    browser.on("Target.targetDestroyed", ({ targetId }) => {
      this.made.delete(targetId);
      this.sent.delete(targetId);
      // Together with its opener.
      for (const [id, window] of this.waiting) if (window.targetId === targetId) this.discard(id);
    });
  }

  /** For each window of which the page tells. */
  takeMade(opener: ChromiumPage): MadeWindow | undefined {
    return this.made.get(opener.target.id)?.shift();
  }

  /** Answers the id by which a view takes it. */
  keep(opener: ChromiumPage, window: OpenedWindow): string {
    const id = randomUUID();
    const { link } = opener.place.window;
    this.waiting.set(id, { ...window, link, partition: opener.session.partition });
    setTimeout(() => this.discard(id), longestWaitMs).unref();
    return id;
  }

  /** Null when it is gone, or was made in another window of the program or with another storage. */
  take(id: string, { place, session }: ChromiumPage): OpenedWindow | null {
    const window = this.waiting.get(id);
    if (!window) return null;
    const { link, partition } = window;
    if (link !== place.window.link || partition !== session.partition) {
      this.discard(id);
      return null;
    }
    this.waiting.delete(id);
    if (window.url !== blankPage) this.beginning.set(window.targetId, null);
    return window;
  }

  /**
   * Chromium answers nothing about a window that was opened with an address before that has come, and then the site's
   * scripts run. So the first request is refused, and the program loads the address once all is prepared.
   */
  refuses(frameId: string, request: Request): boolean {
    const isRefused = this.beginning.has(frameId);
    if (isRefused) this.beginning.set(frameId, request);
    return isRefused;
  }

  /** Answers the address that the refused request has named as the one it comes from. */
  stopRefusing(frameId: string): string | undefined {
    const request = this.beginning.get(frameId);
    this.beginning.delete(frameId);
    if (request && request.method !== "GET") this.sent.set(frameId, request);
    return request?.headers.Referer;
  }

  hasForm(frameId: string): boolean {
    return this.sent.has(frameId);
  }

  /** What the program's own request for the address is to send, once. */
  takeSent(frameId: string, url: string) {
    const request = this.sent.get(frameId);
    this.sent.delete(frameId);
    if (request?.url !== url) return null;
    const { headers, method, postDataEntries = [] } = request;
    const parts = postDataEntries.map(({ bytes = "" }) => Buffer.from(bytes, "base64"));
    const names = ["Content-Type", "Origin", "Referer"].filter(
      (name) => headers[name] !== undefined,
    );
    return {
      content: { method, postData: Buffer.concat(parts).toString("base64") },
      headers: Object.fromEntries(names.map((name) => [name, String(headers[name])])),
    };
  }

  discard(id: string) {
    const window = this.waiting.get(id);
    this.waiting.delete(id);
    window?.link.call("discard", window.number);
  }
}
