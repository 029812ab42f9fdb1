import type { Protocol } from "devtools-protocol";
import type { DevToolsSession } from "./devtools.ts";

export interface Frame<Page> {
  page: Page;
  isMainFrame: boolean;
  /** What it shows. */
  url: string;
}

/** Which page each frame belongs to. */
export class Frames<Page> {
  private readonly known = new Map<string, Frame<Page>>();
  /** Frames with a process of their own, which their page's session knows nothing of. */
  private readonly targets = new Map<string, Protocol.Target.TargetInfo>();

  followBrowser(browser: DevToolsSession) {
    const note = ({ targetInfo }: { targetInfo: Protocol.Target.TargetInfo }) => {
      if (targetInfo.parentFrameId) this.targets.set(targetInfo.targetId, targetInfo);
    };
    browser.on("Target.targetCreated", note);
    browser.on("Target.targetInfoChanged", note);
    browser.on("Target.targetDestroyed", ({ targetId }) => this.targets.delete(targetId));
  }

  followPage(page: Page, session: DevToolsSession, mainFrame: string) {
    this.known.set(mainFrame, { page, isMainFrame: true, url: "" });
    session.on("Page.frameAttached", ({ frameId }) =>
      this.known.set(frameId, { page, isMainFrame: false, url: "" }),
    );
    session.on("Page.frameNavigated", ({ frame }) => {
      const known = this.known.get(frame.id);
      if (known) known.url = frame.url;
    });
    session.on("Page.frameDetached", ({ frameId, reason }) => {
      if (reason === "remove") this.known.delete(frameId);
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
}
