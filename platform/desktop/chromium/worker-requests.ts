import { setTimeout as wait } from "node:timers/promises";
import type { DevTools, DevToolsSession } from "#shared/device/chromium/devtools.ts";
import { type Frames, isSharedWorker } from "./frames.ts";
import type { ChromiumPage } from "./page.ts";

const checkMs = 60_000;

/** One that is about to end may never answer. */
const longestHoldMs = 1000;

interface HeldWorker {
  session: Promise<DevToolsSession>;
  /** At the last check no page of its site was open. */
  wasAlone: boolean;
}

/**
 * Holds what service workers and shared workers fetch. They lie in no window whose host page could decide on it, so each has
 * a session of its own. Chromium tells of one long before its first script runs. To have it wait would hold up the windows
 * that pages open, too.
 */
export class WorkerRequests {
  isHolding = false;
  private isWanted = false;
  private readonly workers = new Map<string, HeldWorker>();
  private timer: ReturnType<typeof setInterval> | undefined;

  constructor(
    private readonly devTools: DevTools,
    private readonly frames: Frames<ChromiumPage>,
    private readonly answer: (session: DevToolsSession) => void,
  ) {
    devTools.browser.on("Target.targetCreated", ({ targetInfo }) => {
      if (this.isWanted && isSharedWorker(targetInfo)) this.hold(targetInfo.targetId);
    });
    devTools.browser.on("Target.targetDestroyed", ({ targetId }) => this.workers.delete(targetId));
  }

  /** Resolves to true for whoever has begun it. */
  async set(isWanted: boolean): Promise<boolean> {
    if (isWanted === this.isWanted) return false;
    this.isWanted = isWanted;
    this.isHolding = false;
    clearInterval(this.timer);
    if (!isWanted) {
      for (const id of this.workers.keys()) this.leave(id);
      return false;
    }
    this.timer = setInterval(() => this.leaveThoseAlone(), checkMs).unref();
    await this.holdAll(this.frames.sharedWorkers());
    this.isHolding = this.isWanted;
    return this.isHolding;
  }

  /** One that was left may still run when a page of its site comes. */
  async holdFor(url: string) {
    if (!this.isWanted) return;
    await this.holdAll(this.frames.sharedWorkers(url).filter((id) => !this.workers.has(id)));
  }

  private async holdAll(ids: string[]) {
    if (ids.length === 0) return;
    const held = Promise.all(ids.map((id) => this.hold(id)));
    await Promise.race([held, wait(longestHoldMs, null, { ref: false })]);
  }

  /** Resolves once its requests wait, or it has ended. */
  private async hold(id: string) {
    const session = this.attach(id);
    this.workers.set(id, { session, wasAlone: false });
    await session.catch(() => {});
  }

  private async attach(targetId: string): Promise<DevToolsSession> {
    const { browser } = this.devTools;
    const { sessionId } = await browser.send("Target.attachToTarget", { targetId, flatten: true });
    const session = this.devTools.session(sessionId);
    session.readsBodies = false;
    this.answer(session);
    const fetched = { urlPattern: "http*://*", resourceType: "XHR" } as const;
    await session.send("Fetch.enable", { patterns: [fetched] });
    return session;
  }

  /** Chromium lets no service worker end while somebody is attached. */
  private leaveThoseAlone() {
    for (const [id, worker] of this.workers) {
      const isAlone = this.frames.findClient(id) === null;
      if (isAlone && worker.wasAlone) this.leave(id);
      worker.wasAlone = isAlone;
    }
  }

  private leave(id: string) {
    const worker = this.workers.get(id);
    this.workers.delete(id);
    const detach = ({ sessionId }: DevToolsSession) =>
      this.devTools.browser.tell("Target.detachFromTarget", { sessionId });
    worker?.session.then(detach).catch(() => {});
  }
}
