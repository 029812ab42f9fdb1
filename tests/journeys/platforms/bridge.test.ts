/*
 * Runs the desktop program through sign-in, a second window and the wiping of an account, and
 * looks at the result from several sides: the page, the files in the program's home, the local
 * database and the service. The journeys restart the program or close its windows in the middle of
 * the work, then compare the texts shown with those from before. The last two deal with what an
 * account leaves behind once it is removed. `searchInFrame` lets a script in a frame report what
 * it can reach.
 */
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import { readStore } from "#shared/local-auth/auth-file.ts";
import { userIdentities } from "#shared/local-auth/local-auth.ts";
import { hasDatabase } from "../../helpers/page/local-database.ts";
import { panelsOf } from "../../helpers/page/panels.ts";
import { askForCode, enterCode, openSignedIn, storeAccount } from "../../helpers/page/sign-in.ts";
import {
  button,
  emptyThread,
  play,
  send,
  shownTexts,
  waitForSavedReply,
} from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

const answered = (text: string) => `${text} [mock:text-only,100]`;
const [early, shared, alone] = [answered("Early"), answered("Shared"), answered("Alone")];

/**
 * Compares whole texts, so a reply that merely contains the message is not counted. A result of 1
 * means that the message was neither lost nor shown twice.
 */
const timesShown = async (page: Page, text: string) =>
  (await shownTexts(page)).filter((shown) => shown === text).length;

journey(
  "sends what was typed before the sign-in once, stays signed in, and keeps a damaged auth file",
  async ({ desktop, page: browser, expect }) => {
    const email = `${crypto.randomUUID().slice(0, 13)}@test.example`;
    await ask(desktop.serviceUrl, "POST /dev/spaces", { email, name: "Home" });
    const folder = join(desktop.home, "local");
    const authFile = join(folder, "auth.json");

    let page = await desktop.start();
    await send(page, early);
    const panels = await panelsOf(page);
    await panels.getByLabel("Email").waitFor();
    expect(await button(panels, "Continue with Google").count()).toBe(1);
    await enterCode(panels, await askForCode(panels, email));
    await waitForSavedReply(page, 2);
    expect(await timesShown(page, early)).toBe(1);
    // The mask drops the bits for the file's type: 0o100600 becomes 0o600, which lets the owner
    // alone read and write.
    expect(statSync(authFile).mode & 0o777).toBe(0o600);

    const conversation = await shownTexts(page);
    const threadId = await page.evaluate(() => window.__TOVANE_RUNTIME__?.panes.chat.tab?.threadId);
    // The browser signs in to the same account and opens the thread by its id, so it shows the
    // conversation without the desktop program's own storage.
    await storeAccount(browser, { email });
    await openSignedIn(browser, `/ref/thread/${threadId}`);
    await expect.poll(() => shownTexts(browser)).toEqual(conversation);

    await desktop.quit();
    page = await desktop.start();
    await expect.poll(() => shownTexts(page)).toEqual(conversation);

    const threads = await page.evaluate(() =>
      window.__TOVANE_RUNTIME__?.db.getAll("SELECT thread_id FROM messages WHERE role = 'user'"),
    );
    // The query takes the user's messages of all threads, so a single row also rules out a copy in
    // another thread.
    expect(threads).toEqual([{ thread_id: threadId }]);

    // From then on the device can go on as a computer, which its next start offers to nobody's window.
    const { home } = desktop;
    // The file can appear some time after the sign-in. The quit waits for it, because the next
    // start is expected to offer computer mode.
    await expect.poll(() => existsSync(join(home, "daemon/machine-token"))).toBe(true);
    await desktop.quit();
    const whole = readFileSync(authFile, "utf8");
    // The program has quit, so nothing of it writes to the file meanwhile. An odd length gives a
    // fraction here, which `slice` rounds down.
    const half = whole.slice(0, whole.length / 2);
    writeFileSync(authFile, half);
    page = await desktop.start();
    await button(page, "Enter computer mode").waitFor();
    await button(page, "Add user account").click();
    await enterCode(page, await askForCode(page, email));
    await expect.poll(() => shownTexts(page)).toEqual(conversation);
    const damaged = readdirSync(folder).filter((name) => name.startsWith("auth.json.damaged-"));
    // Exactly one copy is kept, with the same half as its content, while the new sign-in goes into
    // a fresh file under the old name.
    expect(damaged.map((name) => readFileSync(join(folder, name), "utf8"))).toEqual([half]);
    expect(userIdentities(readStore(authFile))).toMatchObject([{ email }]);
  },
);

journey(
  "a second window shares the conversation, and goes on when the first closes during a reply",
  async ({ desktop, expect }) => {
    await desktop.storeAccount();
    const first = await desktop.start();
    await emptyThread(first).waitFor();
    await first.keyboard.press("Control+n");
    // The order of the windows is not relied on: the new one is whichever is not the first.
    const second = (await desktop.windows(2)).find((page) => page !== first) as Page;
    await emptyThread(second).waitFor();

    await send(second, shared);
    // The count covers the whole thread and grows by two with every exchange: 2 here, then 4 and 6
    // below.
    await Promise.all([waitForSavedReply(first, 2), waitForSavedReply(second, 2)]);
    expect(await timesShown(first, shared)).toBe(1);

    // In the page and at once, so that the rest of the reply is still to come on a slow machine too.
    await first.evaluate(() => {
      // Rows of the user are left out, so that only text of the reply can set this off.
      // Disconnecting first keeps later changes from closing the window again.
      const watch = new MutationObserver(() => {
        const rows = [...document.querySelectorAll("[data-row]:not([data-row=user])")];
        if (!rows.some((row) => row.textContent.includes("It begins."))) return;
        watch.disconnect();
        window.tovane?.quit?.closeWindow();
      });
      watch.observe(document.body, { subtree: true, childList: true, characterData: true });
    });
    // The wait for the closing begins together with the message, since the window can be gone
    // before `play` is through. The pause of two seconds between the two parts leaves time for
    // that.
    await Promise.all([
      first.waitForEvent("close"),
      play(first, { text: "It begins. " }, { wait: 2000 }, { text: "It ends." }),
    ]);
    await waitForSavedReply(second, 4);
    expect((await shownTexts(second)).at(-1)).toMatch(/^It begins\.\s*It ends\.$/);

    await send(second, alone);
    await waitForSavedReply(second, 6);
    expect(await timesShown(second, alone)).toBe(1);
  },
);

journey(
  "the page blocks once for its first questions, a frame has no way to the shell, and a wipe leaves nothing",
  async ({ desktop, expect }) => {
    await desktop.storeAccount();
    const page = await desktop.start();
    await emptyThread(page).waitFor();
    const [account] = userIdentities(readStore(join(desktop.home, "local/auth.json")));
    if (!account) throw new Error("No account is stored.");

    // Requests made with `fetch` have another initiator type and drop out here. What stays are
    // those of XMLHttpRequest, the kind that can block a page.
    const blocking = await page.evaluate(() =>
      (performance.getEntriesByType("resource") as PerformanceResourceTiming[])
        .filter(({ initiatorType }) => initiatorType === "xmlhttprequest")
        .map(({ name }) => name),
    );
    const questions = [
      "window:getIdSync",
      "window:getAppearanceSync",
      "window:getInitialSpaceSync",
      "window:getTabsFromSync",
    ];
    const asked = blocking.map((url) => decodeURIComponent(url).split("/").at(-1));
    // The last part of the address holds all four names, joined by commas. One entry in the list
    // therefore means one request for all the questions.
    expect(asked).toEqual([questions.join()]);

    // A frame in the page's own origin is the page itself; foreign markup gets a sandbox.
    for (const sandbox of [null, "allow-scripts"]) {
      const found = await searchInFrame(page, blocking[0] as string, sandbox);
      // Without a sandbox the frame shares the page's origin and can read its parent. With
      // "allow-scripts" alone it gets an origin of its own, so reading `parent.tovane` throws and
      // counts as false. In neither case may it find the globals or get an answer.
      expect(found).toEqual({ globals: [], answer: "", reachesParent: sandbox === null });
    }

    // Seen to exist first, or its absence after the wipe would prove nothing.
    expect(await hasDatabase(page, account)).toBe(true);
    await page.evaluate((id) => window.tovane?.accounts?.removeAndWipe(id), account.userId);
    await button(page, "Sign in").waitFor();
    await expect.poll(() => hasDatabase(page, account)).toBe(false);
    const headers = { Authorization: `Bearer ${account.token}` };
    // The token was read before the wipe, so it can still be tried here. The service must refuse
    // it, not just the device forget it.
    expect((await fetch(`${desktop.serviceUrl}/auth/token`, { headers })).status).toBe(401);
  },
);

journey("a wipe deletes the database also when no page is open", async ({ desktop, expect }) => {
  const gone = { userId: "gone" };
  const page = await desktop.start();
  const home = page.url();
  // Nobody signs in as this user. An empty folder under the database's name stands in for the
  // database, in the storage that belongs to the page's origin.
  await page.evaluate(async (name) => {
    const root = await navigator.storage.getDirectory();
    const folder = await root.getDirectoryHandle("sync-engine", { create: true });
    await folder.getDirectoryHandle(name, { create: true });
  }, `tovane-local-user-${gone.userId}.db`);

  // A blank page is not of the origin that owns the folder, so the wipe has no page there to do
  // the deleting.
  await page.goto("about:blank");
  await page.evaluate((id) => window.tovane?.accounts?.removeAndWipe(id), gone.userId);
  // Of the same origin, but without a runtime that a later try could use.
  await page.goto(new URL("/dev/inbox", home).href);
  // Asked once and without polling: the folder has to be gone by the time this page is there.
  expect(await hasDatabase(page, gone)).toBe(false);
});

/** What a script in a `srcdoc` frame finds before any other has run there. */
function searchInFrame(page: Page, questionUrl: string, sandbox: string | null): Promise<unknown> {
  // Each risky step runs inside `attempt`, so that one that throws cannot keep the report from
  // being posted. A question that fails leaves `responseText` empty.
  const srcdoc = `<script>
    const attempt = (run) => { try { return run(); } catch {} };
    const question = new XMLHttpRequest();
    question.open("GET", "${questionUrl}", false);
    attempt(() => question.send());
    parent.postMessage({
      globals: Object.getOwnPropertyNames(window).filter((name) => /^(tovane|host|pageBridge|transport|deliver)/.test(name)),
      answer: question.responseText,
      reachesParent: Boolean(attempt(() => parent.tovane)),
    }, "*");
  </script>`;
  return page.evaluate(
    ({ srcdoc, sandbox }) =>
      new Promise((resolve) => {
        const frame = Object.assign(document.createElement("iframe"), { srcdoc, hidden: true });
        if (sandbox) frame.setAttribute("sandbox", sandbox);
        // Listening starts before the frame is added, so its report cannot be missed. Messages
        // from other senders are passed over.
        addEventListener("message", ({ source, data }) => {
          if (source === frame.contentWindow) resolve(data);
        });
        document.body.append(frame);
      }),
    { srcdoc, sandbox },
  );
}
