import { type AwaitedFrame, type Browser, beginningOrigin } from "../process/browser.ts";
import type { HostPageLink } from "../windows/host-page-link.ts";
import { agentWorld } from "./page-agent.ts";

/**
 * Empty frames that wait in a window for the next web page, one for each partition: to make one takes Chromium a third
 * of the time in which a page opens.
 */
export class ReadyFrames {
  private readonly frames = new Map<string, AwaitedFrame>();

  constructor(private readonly link: HostPageLink) {}

  take(partition: string): AwaitedFrame | undefined {
    const frame = this.frames.get(partition);
    this.frames.delete(partition);
    return frame;
  }

  add(partition: string, browser: Browser) {
    if (this.frames.has(partition)) return;
    const frame = browser.awaitFrame(beginningOrigin);
    this.frames.set(partition, frame);
    this.link.call("prepare", partition, frame.address);
    const forget = () => this.dismiss(partition, frame);
    frame.found.then(({ session, targetId }) => {
      // Its page's first scripts take less time there then.
      session.tell("Page.createIsolatedWorld", { frameId: targetId, worldName: agentWorld });
      const stopWatching = browser.devTools.browser.on("Target.targetCrashed", (event) => {
        if (event.targetId === targetId) forget();
      });
      session.ended.then(stopWatching).then(forget);
    }, forget);
  }

  /** The window has no more pages of the partition. */
  async remove(partition: string) {
    const frame = this.frames.get(partition);
    // Chromium crashes when a window closes while it still makes a frame in it, so that stays known until then.
    await frame?.found.catch(() => {});
    if (frame) this.dismiss(partition, frame);
  }

  /** They have gone with the host page's process. */
  clear() {
    this.frames.clear();
  }

  async whenMade() {
    await Promise.allSettled(Array.from(this.frames.values(), ({ found }) => found));
  }

  /** Unless a page has it by now. */
  private dismiss(partition: string, frame: AwaitedFrame) {
    if (this.frames.get(partition) !== frame) return;
    this.frames.delete(partition);
    this.link.call("dismiss", frame.address);
  }
}
