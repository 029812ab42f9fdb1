/*
 * Fills chat threads over HTTP as a second client would, and times in the page how soon such a
 * thread can be seen. A thread made here is known by an id chosen on this side, which is later
 * handed to the page to open it. The HTTP half returns only once a reply has been read to its end,
 * so a thread is finished before anything is timed on it.
 */
import type { Page } from "playwright-core";
import type { TestUser } from "#platform/service/sync/testing.ts";

/** Posts a message as another device would, and reads its reply to the end. */
export async function post(url: string, user: TestUser, threadId: string, content: string) {
  const response = await fetch(`${url}/chat/stream`, {
    method: "POST",
    headers: { Accept: "text/event-stream", Authorization: `Bearer ${user.token}` },
    body: JSON.stringify({
      threadId,
      spaceId: user.spaceId,
      userMessageId: crypto.randomUUID(),
      content,
    }),
  });
  // An error status does not make `fetch` reject, so it is turned into a failure here, with the
  // body as its reason.
  if (!response.ok) throw new Error(`${response.status} ${await response.text()}`);
  await response.text();
}

/** Makes a thread of so many finished turns, which ends in "answer <turns - 1>". */
export async function makeThread(url: string, user: TestUser, turns: number): Promise<string> {
  const threadId = crypto.randomUUID();
  await post(url, user, threadId, `[mock:history,${turns - 1}]`);
  return threadId;
}

/** Opens a thread in a new tab. Answers the time until a text of it is laid out, and the turns read. */
export function openThread(page: Page, threadId: string, text: string) {
  // The callback runs in the page and sees nothing of this module, hence the arguments at the end.
  // Its result is serialised on the way back, so it gives the size of the set and not the set.
  return page.evaluate(
    async ([threadId, text]) => {
      const { db, panes } = window.__TOVANE_RUNTIME__ as NonNullable<Window["__TOVANE_RUNTIME__"]>;
      const { tabs } = panes.chat;
      // A tab that already shows the thread would have its rows drawn before the clock starts.
      tabs.detachTab(tabs.getThreadTab(threadId)?.id ?? "");
      await new Promise((resolve) => setTimeout(resolve, 100));

      // A set, as a turn whose rows are delivered twice is still one turn read.
      const turns = new Set<unknown>();
      const { watchRows } = db;
      // Replaced before the thread is opened, so that its first query already passes through the
      // count. The rows go on to the real receiver unchanged.
      db.watchRows = (sql, params, onRows, ...more) => {
        const noteTurns: typeof onRows = (rows) => {
          for (const row of rows) if ("_segments" in row) turns.add(row.turn_order);
          onRows(rows);
        };
        return watchRows.call(db, sql, params, noteTurns, ...more);
      };
      const startedAt = performance.now();
      panes.chat.open({ type: "thread", threadId });
      await new Promise<void>((resolve) => {
        const observer = new MutationObserver(() => {
          const last = [
            ...document.querySelectorAll(
              "[aria-hidden=false] [role=log][aria-busy=false] [data-row]",
            ),
          ].at(-1);
          if (!last?.textContent?.includes(text)) return;
          observer.disconnect();
          // Asking for the box forces the layout, so its cost falls within the measured time.
          last.getBoundingClientRect();
          resolve();
        });
        // Attributes are watched too, since a log may stop being busy without any node being
        // added.
        observer.observe(document.body, {
          subtree: true,
          childList: true,
          attributeFilter: ["aria-busy"],
        });
      });
      db.watchRows = watchRows;
      return { ms: performance.now() - startedAt, turnCount: turns.size };
    },
    [threadId, text] as const,
  );
}
