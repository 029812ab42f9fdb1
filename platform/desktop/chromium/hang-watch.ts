import type { DevToolsSession } from "#shared/device/chromium/devtools.ts";
import type { PageQuestion } from "../contract.ts";

interface WatchedPage {
  readonly target: { session: Promise<Pick<DevToolsSession, "send">> };
  readonly reports: { heardAt: number };
  fire(event: "unresponsive" | "responsive"): void;
  question(): Promise<PageQuestion | null>;
}

const askEveryMs = 5_000;

/** As long as Chromium waits itself. What is typed for a page that is only busy must not go elsewhere. */
const longestAnswerMs = 15_000;

/**
 * Chromium says of no page that it hangs while somebody drives it, as this host does. So the page in which the user
 * works is asked now and then.
 */
export class HangWatch {
  private readonly asked = new WeakSet<WatchedPage>();

  constructor(private readonly pageInUse: () => WatchedPage | null) {}

  start() {
    setInterval(() => {
      const page = this.pageInUse();
      if (!page || this.asked.has(page)) return;
      const isSilent = performance.now() - page.reports.heardAt > askEveryMs;
      if (isSilent) this.ask(page).catch(() => {});
    }, askEveryMs).unref();
  }

  private async ask(page: WatchedPage) {
    this.asked.add(page);
    const answer = page.target.session
      .then((session) => session.send("Runtime.evaluate", { expression: "0" }))
      // The page is gone.
      .catch(() => {});
    const late = new Promise((resolve) => {
      setTimeout(resolve, longestAnswerMs, true).unref();
    });
    const isLate = (await Promise.race([answer, late])) === true;
    // One that asks the user something stands still until the answer.
    const hangs = isLate && !(await page.question());
    if (hangs) page.fire("unresponsive");
    await answer;
    this.asked.delete(page);
    if (hangs) page.fire("responsive");
  }
}
