import type { Page } from "playwright-core";
import { signIn } from "../../helpers/page/sign-in.ts";
import { editorOf, emptyThread, messageBox } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

declare global {
  interface Window {
    /** What the page has started and not ended, each with a word on what it is. */
    running: Map<unknown, string>;
    closedThreads: WeakRef<object>[];
  }
}

/** Runs in the page, before its own scripts. */
function noteTimersAndListeners() {
  const running = new Map<unknown, string>();
  Object.assign(window, { running, closedThreads: [] });
  const { setTimeout, setInterval, clearTimeout } = window;
  const note = (id: unknown, what: string) => running.set(id, what) && id;
  const clear = (id: number) => running.delete(id) && clearTimeout(id);
  Object.assign(window, {
    setTimeout(run: () => void, delay?: number) {
      const id = setTimeout(() => running.delete(id) && run(), delay);
      return note(id, "timeout");
    },
    setInterval: (run: () => void, period?: number) => note(setInterval(run, period), "interval"),
    clearTimeout: clear,
    clearInterval: clear,
  });
}

/** Live queries, held subscriptions and timers, and the listeners of window and document. */
async function countRunning(page: Page) {
  const devTools = await page.context().newCDPSession(page);
  const { result } = await devTools.send("Runtime.evaluate", {
    expression:
      "[window, document].flatMap((target) => Object.values(getEventListeners(target)).flat()).length",
    includeCommandLineAPI: true,
  });
  await devTools.detach();
  const counts = await page.evaluate(() => {
    const { db, sync } = window.__TOVANE_RUNTIME__ ?? {};
    const kinds = [...window.running.values()];
    return {
      watches: Reflect.get(db ?? {}, "liveQueries").watches.size as number,
      subscriptions: sync?.snapshotCacheEntries().reduce((sum, { refCount }) => sum + refCount, 0),
      intervals: kinds.filter((kind) => kind === "interval").length,
      timeouts: kinds.filter((kind) => kind === "timeout").length,
    };
  });
  return { ...counts, listeners: result.value as number };
}

/** Every tenth thread is closed in the middle of a reply. They are deleted afterwards, or the list would keep them warm. */
function openAndClose(page: Page, count: number): Promise<void> {
  return page.evaluate(async (total) => {
    const runtime = window.__TOVANE_RUNTIME__;
    if (!runtime?.agents.spaceAssistant) throw new Error("There is no assistant.");
    const { agents, panes } = runtime;
    const until = async (condition: () => unknown) => {
      while (!condition()) await new Promise((resolve) => setTimeout(resolve, 2));
    };
    const threadIds: string[] = [];
    for (let index = 0; index < total; index++) {
      threadIds.push(await agents.createConversation(runtime.agents.spaceAssistant.id));
      const thread = panes.chat.tab?.content;
      if (!thread?.tabId) throw new Error("The thread has not opened.");
      await until(() => thread.history.hydrated);
      if (index % 10 === 0) {
        await thread.startTurn({ text: "[mock:text-only,600000]" });
        await until(() => thread.display.turnStatus.hasStreamingContent);
      }
      window.closedThreads.push(new WeakRef(thread));
      panes.closeTabById(thread.tabId, { force: true });
    }
    await runtime.thread.batchDeleteThreads(threadIds);
    await until(() => runtime.thread.list.threads.length === 1);
  }, count);
}

journey(
  "100 threads that were opened and closed leave nothing running",
  async ({ page, expect }) => {
    await page.addInitScript(noteTimersAndListeners);
    await signIn(page);
    await emptyThread(page).waitFor();
    // The first message loads what sends, which stays.
    await openAndClose(page, 1);
    // So do the editor and the developer's aids, which come a moment after the pane.
    await editorOf(messageBox(page)).waitFor();
    await page.waitForFunction(() => window.__TOVANE_DEBUG__?.thread);
    // Last is what a page fetches once its start is over.
    const countListeners = async () => (await countRunning(page)).listeners;
    await expect
      .poll(async () => {
        const count = await countListeners();
        await page.waitForTimeout(1000);
        return (await countListeners()) - count;
      })
      .toBe(0);
    const { timeouts, ...before } = await countRunning(page);

    await openAndClose(page, 100);
    const poll = <Value>(read: () => Promise<Value>) => expect.poll(read);
    await poll(() => countRunning(page)).toMatchObject(before);
    // A few come and go with each line to the service. One for each interrupted reply would be ten.
    await poll(async () => (await countRunning(page)).timeouts).toBeLessThan(timeouts + 5);
    // Whatever still listened for a thread, to a store or anything else, would keep it in memory.
    await poll(async () => {
      await page.requestGC();
      // React holds on to what it drew last.
      return page.evaluate(() =>
        window.closedThreads.slice(0, -1).flatMap((thread, index) => (thread.deref() ? index : [])),
      );
    }).toEqual([]);
  },
);
