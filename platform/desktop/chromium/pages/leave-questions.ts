import type { DevToolsSession } from "#shared/device/chromium/devtools.ts";
import { fromPageUrl } from "#shared/url/scheme-url.ts";
import type { PageEvents, WebContents } from "../../contract.ts";
import type { FramePresses } from "../keys/frame-presses.ts";
import type { PageLoads } from "./page-loads.ts";

interface LeavingPage {
  fire<Name extends keyof PageEvents>(name: Name, ...values: PageEvents[Name]): void;
  readonly loads: Pick<PageLoads, "startedLoader" | "refuse">;
  readonly presses: FramePresses;
  readonly onObjection: WebContents["onObjection"];
}

/** Asks before a page leaves: the program wherever it is led, and the user where the page objects. */
export class LeaveQuestions {
  /** The frame that has just objected to the load which begins next. Chromium goes on with that all the same. */
  private objector: string | null = null;
  /** What was begun by the page itself, though it objects. */
  private unwantedLoader: string | null = null;

  constructor(private readonly page: LeavingPage) {}

  follow(session: DevToolsSession) {
    session.on("Page.javascriptDialogOpening", ({ type, frameId }) => {
      if (type === "beforeunload") this.objector = frameId;
    });
  }

  /** Another document is to come. `ownLoader` is null unless the page itself has begun that. */
  begin(ownLoader: string | null) {
    this.unwantedLoader = this.objector ? ownLoader : null;
    this.objector = null;
  }

  /** Of what the program itself loads Chromium tells first, and of the objection then. */
  arrive() {
    this.objector = null;
  }

  /** An embedded page that goes elsewhere alone has objected to that, and not to what the whole page does next. */
  forgetObjection(frame: string) {
    if (frame === this.objector) this.objector = null;
  }

  /** Asks the user about a page that they lead elsewhere though it objects. */
  async mayLeave(pageUrl: string, loader = ""): Promise<boolean> {
    const { loads, onObjection, presses } = this.page;
    if (loader !== this.unwantedLoader || !presses.isUserPressing || !onObjection) return true;
    // Where a server leads on is no new question.
    this.unwantedLoader = null;
    const isAgreed = await onObjection();
    // Another load has come first.
    if (loader !== loads.startedLoader) return false;
    if (isAgreed) presses.noteUser(null);
    else loads.refuse(pageUrl);
    return isAgreed;
  }

  /** The load has begun by now, so one that is refused here fails as aborted. */
  isRedirectPrevented(pageUrl: string): boolean {
    let isPrevented = false;
    this.page.fire("will-redirect", fromPageUrl(pageUrl), () => {
      isPrevented = true;
    });
    return isPrevented;
  }

  /** Without a `frame` it is the page's own document that wants to go. */
  asksToLeave(url: string, frame: string | null, frameUrl: string): boolean {
    let isPrevented = false;
    const prevent = () => {
      isPrevented = true;
    };
    const { presses } = this.page;
    const isMainFrame = frame === null;
    const details = {
      isMainFrame,
      isSameDocument: false,
      url,
      frame: { url: frameUrl },
      isPressed: presses.isPressed(frame),
    };
    this.page.fire("will-frame-navigate", details, prevent);
    if (isPrevented) presses.spend(frame);
    if (isMainFrame) this.page.fire("will-navigate", url, prevent);
    return isPrevented;
  }
}
