import { randomUUID } from "node:crypto";
import type { DevToolsSession } from "#shared/device/chromium/devtools.ts";
import { type Browser, emptyOrigin } from "./browser.ts";
import type { HostPageLink } from "./host-page-link.ts";
import { programPath } from "./page-bridge.ts";

export interface NewFrame {
  /** Of its first document, which is empty. */
  address: string;
  found: Promise<{ targetId: string; session: DevToolsSession }>;
}

export function awaitFrame(browser: Browser, origin = emptyOrigin): NewFrame {
  const address = `${origin}${programPath}${randomUUID()}/frame`;
  return { address, found: browser.findFrame(address) };
}

/**
 * Chromium takes its time to make a frame, so the next web page of a window finds one there. What that page is to have
 * can still be added, since the frame shows only an empty document.
 */
export class NextFrame {
  private waiting: (NewFrame & { partition: string }) | null = null;

  constructor(private readonly link: HostPageLink) {}

  /** Resolves when Chromium makes none any more. */
  get settled(): Promise<unknown> {
    return this.waiting?.found ?? Promise.resolve();
  }

  take(partition: string): NewFrame | null {
    const { waiting } = this;
    if (waiting?.partition !== partition) return null;
    this.waiting = null;
    return waiting;
  }

  prepare(browser: Browser, partition: string) {
    if (this.waiting?.partition === partition) return;
    const frame = { ...awaitFrame(browser), partition };
    this.waiting = frame;
    this.link.call("prepare", partition, frame.address);
    const forget = () => {
      if (this.waiting === frame) this.drop();
    };
    frame.found.then(({ targetId, session }) => {
      const stopWatching = browser.onCrash(targetId, forget);
      session.ended.then(() => {
        stopWatching();
        forget();
      });
    }, forget);
  }

  drop(partition = this.waiting?.partition) {
    if (!this.waiting || this.waiting.partition !== partition) return;
    this.waiting = null;
    this.link.call("dropPrepared");
  }
}
