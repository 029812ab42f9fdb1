import type { Protocol } from "devtools-protocol";
import type { DevToolsSession } from "#shared/device/chromium/devtools.ts";

export interface Frame<Page> {
  page: Page;
  isMainFrame: boolean;
  /** What it shows; empty until then. */
  url: string;
  /** The frame that it lies in. */
  parentId?: string;
}

/** Which page each frame belongs to. */
export class Frames<Page> {
  private readonly known = new Map<string, Frame<Page>>();
  /** Frames with a process of their own, which their page's session knows nothing of, and workers. */
  private readonly targets = new Map<string, Protocol.Target.TargetInfo>();

  followBrowser(browser: DevToolsSession) {
    const note = ({ targetInfo }: { targetInfo: Protocol.Target.TargetInfo }) => {
      const isWorker = targetInfo.type.endsWith("worker");
      if (targetInfo.parentFrameId || isWorker) this.targets.set(targetInfo.targetId, targetInfo);
    };
    browser.on("Target.targetCreated", note);
    browser.on("Target.targetInfoChanged", note);
    browser.on("Target.targetDestroyed", ({ targetId }) => this.targets.delete(targetId));
  }

  followPage(page: Page, session: DevToolsSession, mainFrame: string) {
    this.known.set(mainFrame, { page, isMainFrame: true, url: "" });
    this.followFrames(page, session);
  }

  /** The frames that one process has of a page; each process tells of its own alone. */
  followFrames(page: Page, session: DevToolsSession) {
    session.on("Page.frameAttached", ({ frameId, parentFrameId: parentId }) =>
      this.known.set(frameId, { page, isMainFrame: false, url: "", parentId }),
    );
    session.on("Page.frameNavigated", ({ frame }) => {
      const known = this.known.get(frame.id);
      if (known) known.url = frame.url;
    });
    session.on("Page.frameDetached", ({ frameId, reason }) => {
      if (reason === "remove") this.remove(frameId);
    });
  }

  forgetPage(page: Page) {
    for (const [id, frame] of this.known) if (frame.page === page) this.known.delete(id);
  }

  find(frameId: string): Frame<Page> | null {
    const target = this.targets.get(frameId);
    const known = this.known.get(frameId);
    if (known) return target ? { ...known, url: target.url } : known;
    const parent = target?.parentFrameId ? this.find(target.parentFrameId) : null;
    return parent && { page: parent.page, isMainFrame: false, url: target?.url ?? "" };
  }

  isOpen(frameId: string): boolean {
    return this.known.has(frameId);
  }

  /** Whether a page's own document has made the frame, which shows nothing yet. */
  isNewInPage(frameId: string): boolean {
    const { parentId = "", url } = this.find(frameId) ?? {};
    return url === "" && this.known.get(parentId)?.isMainFrame === true;
  }

  /** The address of what asks for something, or for the document of a frame. */
  askerOf(id: string, isDocument: boolean): string {
    const frame = this.find(id);
    const parent = this.known.get(id)?.parentId ?? this.targets.get(id)?.parentFrameId;
    const asker = isDocument && parent ? this.find(parent) : frame;
    return asker?.url ?? this.targets.get(id)?.url ?? "";
  }

  /** One of the pages that a worker serves: all of them have its origin and its storage. */
  findClient(workerId: string): Page | null {
    const origin = originOf(this.targets.get(workerId)?.url);
    if (!origin) return null;
    const frames = Array.from(this.known.keys(), (id) => this.find(id));
    return frames.find((frame) => originOf(frame?.url) === origin)?.page ?? null;
  }

  /** Workers that may serve several pages, each for a while after the last request. */
  get hasSharedWorkers(): boolean {
    return [...this.targets.values()].some(({ type }) => /^(service|shared)_worker$/.test(type));
  }

  /** With those in it: their process may have ended before it told of them. */
  private remove(frameId: string) {
    this.known.delete(frameId);
    for (const [id, { parentId }] of this.known) if (parentId === frameId) this.remove(id);
  }
}

/** Null also for a document that has no origin of its own to share. */
export function originOf(url = ""): string | null {
  const origin = URL.canParse(url) ? new URL(url).origin : "null";
  return origin === "null" ? null : origin;
}
