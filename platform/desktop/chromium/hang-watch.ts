import type { DevToolsSession } from "#shared/device/chromium/devtools.ts";
import type { PageQuestion } from "../contract.ts";

interface WatchedPage {
  readonly target: { session: Promise<Pick<DevToolsSession, "send">> };
  readonly reports: { heardAt: number };
  takeKeysWhileHanging(): void;
  returnWaitingKeys(): Promise<void>;
  fire(event: "unresponsive" | "responsive"): void;
  question(): Promise<PageQuestion | null>;
}

const askEveryMs = 2_000;
const longestAnswerMs = 2_000;
/** A press in the page has given it the keys again. */
const takeEveryMs = 1_000;
/** Again and again: the user may have chosen to wait. */
const tellEveryMs = 10_000;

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
      .then(
        () => true,
        // The page is gone.
        () => true,
      );
    const isAnswered = (ms: number) => {
      const late = new Promise<false>((resolve) => void setTimeout(resolve, ms, false).unref());
      return Promise.race([answer, late]);
    };
    // One that asks the user something stands still until the answer.
    if (!(await isAnswered(longestAnswerMs)) && !(await page.question())) {
      let waitedMs = longestAnswerMs;
      do {
        page.takeKeysWhileHanging();
        if (waitedMs % tellEveryMs === 0) page.fire("unresponsive");
        waitedMs += takeEveryMs;
      } while (!(await isAnswered(takeEveryMs)));
      await page.returnWaitingKeys();
      if (waitedMs > tellEveryMs) page.fire("responsive");
    }
    await answer;
    this.asked.delete(page);
  }
}
