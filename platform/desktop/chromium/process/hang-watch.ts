import type { DevToolsSession } from "#shared/device/chromium/devtools.ts";
import type { PageQuestion } from "../../contract.ts";

interface WatchedPage {
  readonly target: { session: Promise<Pick<DevToolsSession, "send">> };
  readonly reports: { heardAt: number };
  takeKeysWhileHanging(): void;
  returnWaitingKeys(): Promise<void>;
  fire(event: "unresponsive" | "responsive"): void;
  question(): Promise<PageQuestion | null>;
}

/** A page that has told something just now does not hang. */
const shortestSilenceMs = 2_000;
const longestAnswerMs = 2_000;
/** A press in the page has given it the keys again. */
const takeEveryMs = 1_000;
/** Again and again: the user may have chosen to wait. */
const tellEveryMs = 10_000;

/** How long a page has hung, from any beginning. Null while that is unknown. */
type HangClock<Page> = (page: Page, waitedMs: number) => number | null;

/**
 * Chromium says of no page that it hangs while somebody drives it, as this host does. So the page in which the user
 * works is asked now and then.
 */
export class HangWatch<Page extends WatchedPage> {
  private readonly asked = new WeakSet<Page>();

  constructor(
    private readonly pageInUse: () => Page | null,
    private readonly askEveryMs: number,
    private readonly clock: HangClock<Page> = (_, waitedMs) => waitedMs,
  ) {}

  start() {
    setInterval(() => {
      const page = this.pageInUse();
      if (!page || this.asked.has(page)) return;
      const isSilent = performance.now() - page.reports.heardAt > shortestSilenceMs;
      if (isSilent) this.ask(page).catch(() => {});
    }, this.askEveryMs).unref();
  }

  private async ask(page: Page) {
    this.asked.add(page);
    const begunMs = this.clock(page, 0);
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
    while (!(await isAnswered(longestAnswerMs))) {
      // A page that asks the user something stands still until the answer.
      if (!(await page.question())) await this.follow(page, begunMs, isAnswered);
    }
    this.asked.delete(page);
  }

  private async follow(
    page: Page,
    begunMs: number | null,
    isAnswered: (ms: number) => Promise<boolean>,
  ) {
    let waitedMs = longestAnswerMs;
    let beginMs = begunMs;
    let toldMs = 0;
    do {
      page.takeKeysWhileHanging();
      const nowMs = this.clock(page, waitedMs);
      beginMs ??= nowMs;
      const hungMs = (nowMs ?? 0) - (beginMs ?? 0);
      if (hungMs >= toldMs + tellEveryMs) {
        toldMs = hungMs;
        page.fire("unresponsive");
      }
      waitedMs += takeEveryMs;
    } while (!(await isAnswered(takeEveryMs)) && !(await page.question()));
    await page.returnWaitingKeys();
    if (toldMs > 0) page.fire("responsive");
  }
}
