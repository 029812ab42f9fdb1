import type { Protocol } from "devtools-protocol";
import { fromPageUrl } from "#shared/url/scheme-url.ts";
import type { ConsoleLevel, Point, WindowDisposition } from "../contract.ts";
import type { ChromiumHost } from "./host.ts";
import type { HostPageReport } from "./host-page.ts";
import type { KeyReport } from "./key-agent.ts";
import type { ChromiumPage } from "./page.ts";
import type { PageReport } from "./page-agent.ts";

const dispositions: Record<string, WindowDisposition> = {
  new_foreground_tab: "foreground-tab",
  new_background_tab: "background-tab",
  new_window: "new-window",
  new_popup: "new-window",
};

const consoleLevels: Record<string, ConsoleLevel> = {
  debug: "debug",
  warning: "warning",
  error: "error",
  assert: "error",
};

/** Makes events and answers of what a page's documents and its window tell about it. */
export class PageReports {
  title = "";
  isAudible = false;

  constructor(
    private readonly host: ChromiumHost,
    private readonly page: ChromiumPage,
  ) {}

  /** From the agent in one of the page's documents. */
  receive(report: PageReport | KeyReport, isMainFrame: boolean) {
    const { page, host } = this;
    switch (report.type) {
      case "document":
        this.title = "";
        // Otherwise media would wait for the user's first click in this document.
        if (page.options.autoplay) page.target.run(() => {});
        page.loads.tellArrival(report.status);
        break;
      case "title":
        this.title = report.title;
        page.fire("page-title-updated", report.title);
        break;
      case "theme-color":
        page.fire("theme-color", report.color);
        break;
      case "focus":
        host.focus.givePage(page.place.window, page);
        break;
      case "key":
        host.keys.receive(page, report);
        break;
      case "mouse-down":
        host.screen.notePointer({ x: report.x, y: report.y });
        page.fire("mouse-down");
        break;
      case "link":
        page.loads.asksToLeave(report.url, isMainFrame, page.loads.url);
        break;
      case "pointer":
        page.fire("input-event", report.event, report.x, report.y);
        break;
      case "context-menu":
        page.fire("context-menu", { ...report.details, ...(!isMainFrame && this.pointerInPage()) });
        break;
      case "drag":
        page.place.window.drag(report);
    }
  }

  receiveFromWindow(report: Extract<HostPageReport, { id: number }>) {
    const { page } = this;
    switch (report.type) {
      case "load-failed":
        page.loads.fail(report, report.isMainFrame);
        break;
      case "audible":
        this.isAudible = report.isAudible;
        break;
      case "window-open": {
        const disposition = dispositions[report.disposition] ?? "other";
        const decision = page.decideWindowOpen({ url: fromPageUrl(report.url), disposition });
        if (decision === "allow") this.host.windows.openFor(page, report.url);
        break;
      }
      case "permission": {
        const origin = URL.canParse(report.url) ? new URL(report.url).origin : report.url;
        const { permission, request } = report;
        const hasBridge = page.options.bridge !== undefined;
        const isAllowed = page.session.allows({ page, origin, permission }, hasBridge);
        page.place.window.link.call("answerPermission", request, isAllowed);
        break;
      }
      default:
        page.fire(report.type);
    }
  }

  receiveConsole({ type, args, stackTrace }: Protocol.Runtime.ConsoleAPICalledEvent) {
    const text = args.map(({ value, description }) => String(value ?? description)).join(" ");
    const [frame] = stackTrace?.callFrames ?? [];
    const line = (frame?.lineNumber ?? -1) + 1;
    const level = consoleLevels[type] ?? "info";
    this.page.fire("console-message", level, text, fromPageUrl(frame?.url ?? ""), line);
  }

  /** An embedded page knows its own place in it only. */
  private pointerInPage(): Point {
    const pointer = this.host.screen.cursorPoint();
    const corner = this.page.place.getPosition();
    return { x: pointer.x - corner.x, y: pointer.y - corner.y };
  }
}
