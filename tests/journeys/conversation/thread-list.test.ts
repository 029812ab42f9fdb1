/*
 * Runs one or two signed-in browsers through the sidebar's chat list: a reply followed from
 * elsewhere, a thread deleted in mid-reply, and tabs and drafts kept over a reload. Prompts with a
 * [mock:...] mark bring replies of running numbers, so waiting for a number tells how far a reply
 * has come, and comparing the numbers shows gaps or doubles. What the page doesn't show is read
 * from window.__TOVANE_RUNTIME__ inside the page.
 */
import type { Page } from "playwright-core";
import { waitForSync, waitForUploads } from "../../helpers/page/local-database.ts";
import {
  chatRow,
  chatRows,
  chooseInChatMenu,
  newConversation,
  switchSpace,
  unreadMark,
} from "../../helpers/page/sidebar.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import { shownThread, textIn } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

const box = (page: Page) => page.getByRole("textbox", { name: "Message" });

const openTitles = (page: Page) =>
  page.evaluate(() => window.__TOVANE_RUNTIME__?.panes.chat.tabs.tabs.map(({ title }) => title));

async function send(page: Page, text: string) {
  await box(page).fill(text);
  await page.getByRole("button", { name: "Send" }).click();
}

/** The running numbers of the reply, once it has come to this one. */
async function countUpTo(page: Page, last: number): Promise<number[]> {
  // Two neighbours are sought, for 40 the text "39 40", and the word boundaries keep "139 40" or
  // "39 401" from matching. As innerText waits for its element, this is what holds the test until
  // the reply has come so far.
  const text = await page
    .getByText(new RegExp(`\\b${last - 1} ${last}\\b`))
    .last()
    .innerText();
  // The reply may run on while it is read: asked for 10, a text that is already at 13 still
  // answers 1 to 10.
  return (text.match(/\d+/g) ?? []).slice(0, last).map(Number);
}

const oneTo = (last: number) => Array.from({ length: last }, (_, index) => index + 1);

journey(
  "a second browser follows a reply, and reads for both",
  async ({ page, otherPage, expect }) => {
    const { email } = await signIn(page);
    await signIn(otherPage, { email });
    await newConversation(page);
    await send(page, "Counting [mock:text-only,600000]");
    await countUpTo(page, 10);

    await chatRow(otherPage, "Counting").click();
    // This browser opens the thread when ten numbers or more are there, so a full 1 to 40 shows
    // that the earlier part and the streamed part join without gap or double.
    expect(await countUpTo(otherPage, 40)).toEqual(oneTo(40));

    // The reply ends while neither of them looks.
    for (const each of [page, otherPage]) await chatRow(each, "Tovane").click();
    // Both browsers show another thread by now, so the stop is posted directly. It relies on the
    // counting thread standing first in the list.
    await page.evaluate(() => {
      const { api, thread } = window.__TOVANE_RUNTIME__ ?? {};
      return api?.rpc.post("/chat/stop", { json: { threadId: thread?.list.threads[0]?.id } });
    });
    // Both marks must be seen before one browser reads the thread, or the wait for "detached"
    // below could pass because the mark had not come yet.
    for (const each of [page, otherPage]) await unreadMark(each, "Counting").waitFor();
    await chatRow(otherPage, "Counting").click();
    await unreadMark(page, "Counting").waitFor({ state: "detached" });
    // Leaving the thread checks that the mark doesn't return once it is out of view. The count
    // below doesn't wait, so the other thread has to be shown first.
    await chatRow(otherPage, "Tovane").click();
    await shownThread(otherPage, "Tovane").waitFor();
    expect(await unreadMark(otherPage, "Counting").count()).toBe(0);

    await chatRow(page, "Counting").click();
    expect(await countUpTo(page, 40)).toEqual(oneTo(40));
    expect(await chatRows(page).count()).toBe(2);
  },
);

journey("a thread deleted in mid-reply is gone everywhere", async ({ page, otherPage, expect }) => {
  const { email } = await signIn(page);
  await signIn(otherPage, { email });
  await newConversation(page);
  await send(page, "Doomed [mock:text-only,600000]");
  await chatRow(otherPage, "Doomed").click();
  await countUpTo(otherPage, 5);
  // A reader that no tab closes: only the service can end this line.
  const reader = await page.evaluateHandle(async () => {
    const { api, panes } = window.__TOVANE_RUNTIME__ ?? {};
    const response = await api?.fetch(`/chat/watch/${panes?.chat.threadId}`);
    return { events: response?.text() };
  });

  await chooseInChatMenu(page, "Doomed", "Delete");
  // Reading the events waits for the end of the response, so this line passes only after the
  // deletion has closed the stream.
  expect(await reader.evaluate(({ events }) => events)).toContain("event: text");
  for (const each of [page, otherPage]) {
    await shownThread(each, "Tovane").waitFor();
    await each.getByText("Doomed").first().waitFor({ state: "detached" });
    const left = () =>
      each.evaluate(() => window.__TOVANE_RUNTIME__?.db.getAll("SELECT id FROM messages"));
    await expect.poll(left).toEqual([]);
  }
});

journey("tabs and drafts outlast a reload and a change of space", async ({ page, expect }) => {
  await signIn(page, { spaces: ["Home", "Work"] });
  await switchSpace(page, "Home");
  await newConversation(page);
  await send(page, "[mock:text-only,300]");
  await countUpTo(page, 5);
  await chatRows(page).last().click({ button: "right" });
  await page.getByRole("menuitem", { name: "Rename" }).click();
  // No Enter follows: filling the message box takes the focus from the name field, and the row
  // must then bear the new name.
  await page.getByRole("textbox", { name: "Chat name" }).fill("Plans");
  await box(page).fill("half a thought");
  await chatRow(page, "Plans").waitFor();

  // The thread is awaited first, as openTitles reads the tabs once and would fail on a page that
  // is still loading.
  const isAsItWas = async () => {
    await shownThread(page, "Plans").waitFor();
    expect(await openTitles(page)).toEqual(["Tovane", "Plans"]);
    expect(await countUpTo(page, 5)).toEqual(oneTo(5));
    expect(await textIn(box(page))).toBe("half a thought");
  };
  await page.reload();
  await isAsItWas();
  await switchSpace(page, "Work");
  await shownThread(page, "Tovane").waitFor();
  expect(await openTitles(page)).toEqual(["Tovane"]);
  await switchSpace(page, "Home");
  await isAsItWas();

  // An archived thread leaves the list, and is not taken for a deleted one.
  await chooseInChatMenu(page, "Plans", "Archive");
  await chatRow(page, "Plans").waitFor({ state: "detached" });
  // The uploads are awaited before the reload and the sync after it, so the last check can't pass
  // merely because the sync has not run yet.
  await waitForUploads(page);
  await page.reload();
  await waitForSync(page);
  await isAsItWas();
});
