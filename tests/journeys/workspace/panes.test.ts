/*
 * Drives the chat, the work area beside it and the links between them through a real page. Most
 * journeys begin with showLinks, which signs in and has the mocked answer write numbered links; a
 * click on one of them then has to end in a tab, a question, a message or an address handed to the
 * browser. What was opened is checked through roles and titles, and through the page's runtime
 * where nothing is drawn yet. Reloads and switches of space show which state is kept, and for
 * whom.
 */
import type { Page } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import { settings } from "../../helpers/page/settings-page.ts";
import { chatRow, openSpace, switchSpace } from "../../helpers/page/sidebar.ts";
import {
  askForCode,
  enterCode,
  openSignedIn,
  type SignInOptions,
  signIn,
} from "../../helpers/page/sign-in.ts";
import {
  button,
  messageBox,
  send,
  shownThread,
  waitForSavedReply,
} from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

/**
 * The match is exact because a plain name also matches as a part: "Link 1" would find "Link 10" to
 * "Link 13" too.
 */
const link = (page: Page, number: number) =>
  page.getByRole("log").getByRole("link", { name: `Link ${number}`, exact: true });
const workArea = (page: Page) => page.getByRole("region", { name: "Work area" });
/**
 * The name matches as a part and in any case, so "vault" finds the tab titled "Vault".
 */
const activeTab = (page: Page, name: string) => page.getByRole("tab", { name, selected: true });
/**
 * Reads the tabs that are there at this moment, without waiting. A caller that needs a change to
 * have landed has to wait for it first.
 */
const tabTitles = (page: Page) => page.getByRole("tab").allInnerTexts();

/**
 * Returns the account after the reply is saved and not merely drawn, since journeys reload the
 * page and still need its links.
 */
async function showLinks(page: Page, options?: SignInOptions) {
  const account = await signIn(page, options);
  await shownThread(page, "Tovane").waitFor();
  await send(page, "[mock:links]");
  await waitForSavedReply(page);
  return account;
}

journey("links open beside the chat, and their tabs come back", async ({ page, expect }) => {
  const { userId, spaceId, spaces } = await showLinks(page, { spaces: ["Home", "Work"] });
  await messageBox(page).focus();
  // A click with Control opens the tab in the background: the work area stays folded and the
  // message box keeps the keyboard. The runtime is asked for the tab first, as a count of 0 would
  // also hold before the click had done anything.
  await link(page, 2).click({ modifiers: ["Control"] });
  await page.waitForFunction(() => window.__TOVANE_RUNTIME__?.panes.work.activeTab);
  expect(await workArea(page).count()).toBe(0);
  expect(await messageBox(page).evaluate((box) => box === document.activeElement)).toBe(true);
  await button(page, "Show work area").click();
  await workArea(page).getByRole("heading", { name: "Guide" }).waitFor();

  // A single click opens a tab that the next link may replace, so readme.md takes the place of
  // guide.md. The double click on link 2 then keeps guide.md, which is why link 7 adds a second
  // tab further down.
  await link(page, 1).click();
  const selected = workArea(page).locator(".cm-restingSelection");
  await selected.filter({ hasText: "Line 10" }).waitFor();
  expect(await selected.last().textContent()).toBe("Line 20");
  expect(await tabTitles(page)).toEqual(["readme.md"]);
  await link(page, 2).dblclick();
  await activeTab(page, "guide.md").waitFor();
  await link(page, 2).click();
  expect(await tabTitles(page)).toEqual(["guide.md"]);

  await link(page, 7).click();
  // The file has a tab already, so this brings that one to the front and adds no second.
  await link(page, 2).click();
  await activeTab(page, "guide.md").waitFor();
  await page.getByRole("tab", { name: "vault" }).click();
  // Link 13 shows that the chat has come back as well. Of the two tabs just the selected one has
  // its view built, hence a count of 1 beside two titles.
  const isAsItWas = async () => {
    await activeTab(page, "vault").waitFor();
    await link(page, 13).waitFor();
    expect(await tabTitles(page)).toEqual(["guide.md", "Vault"]);
    expect(await workArea(page).locator("[data-tab-id]").count(), "views that are built").toBe(1);
  };
  await page.reload();
  await isAsItWas();
  const [here = "", other = ""] = spaces.map(({ name }) => name);
  await switchSpace(page, other);
  // An empty list of tabs proves something only after the other space has drawn its own work area.
  await workArea(page).getByText("Open app").first().waitFor();
  expect(await tabTitles(page)).toEqual([]);
  await switchSpace(page, here);
  await isAsItWas();

  await page.getByRole("tab", { name: "guide.md" }).click();
  // The init script runs before the page's own code on the next load, so the app reads a stored
  // record whose first tab lacks its space. That tab, guide.md, was the selected one; it is
  // dropped alone, and Vault is selected in its place.
  await page.addInitScript((key) => {
    const stored = JSON.parse(sessionStorage.getItem(key) ?? "");
    delete stored.tabs[0].spaceId;
    sessionStorage.setItem(key, JSON.stringify(stored));
  }, `tabs:user:${userId}:${spaceId}:work`);
  await page.reload();
  await activeTab(page, "vault").waitFor();
  expect(await tabTitles(page)).toEqual(["Vault"]);
});

journey("each browser tab comes back as it was", async ({ context, page, expect }) => {
  await showLinks(page, { spaces: ["Home", "Work"] });
  await link(page, 2).dblclick();
  await activeTab(page, "guide.md").waitFor();

  // A new page in the same context is signed in but has an empty session storage of its own. It
  // still starts with guide.md, and goes its own way from there.
  const other = await context.newPage();
  await openSignedIn(other);
  await activeTab(other, "guide.md").waitFor();
  await link(other, 7).dblclick();
  await activeTab(other, "vault").waitFor();
  await switchSpace(other, "Work");

  // The second page changed its tabs last and stands in another space. If both read one common
  // record, the first would now come back with Vault or in Work.
  await Promise.all([page.reload(), other.reload()]);
  await openSpace(page, "Home").waitFor();
  await activeTab(page, "guide.md").waitFor();
  expect(await tabTitles(page)).toEqual(["guide.md"]);
  await openSpace(other, "Work").waitFor();
  await switchSpace(other, "Home");
  await button(other, "Show work area").click();
  await activeTab(other, "vault").waitFor();
  expect(await tabTitles(other)).toEqual(["guide.md", "Vault"]);
});

journey(
  "a link to a thread that this space has not says so, and costs no draft",
  async ({ page }) => {
    await signIn(page, { spaces: ["Home", "Work"] });
    // The address goes in as an argument because the function runs in the page and can't see the
    // variables of the test.
    const follow = (id: unknown) =>
      page.evaluate(
        (url) => window.__TOVANE_RUNTIME__?.panes.navigation.smartOpenUrl(url),
        `tovane://thread/${id}`,
      );
    await messageBox(page).fill("unsent");
    // The id has to be read before the switch, while the thread of the first space is still the
    // one shown.
    const threadId = await page.evaluate(() => window.__TOVANE_RUNTIME__?.panes.chat.threadId);
    await switchSpace(page, "Work");
    await messageBox(page).waitFor();
    await follow(threadId);
    await page.getByText("This thread belongs to another space.").waitFor();
    // A fresh id belongs to no thread in any space, so the message differs from the one for a
    // thread that exists elsewhere.
    await follow(crypto.randomUUID());
    await page.getByText("This thread was not found.").waitFor();
    await switchSpace(page, "Home");
    await messageBox(page).getByText("unsent").waitFor();
  },
);

journey("the divider sizes the chat column, and folds either pane", async ({ page, expect }) => {
  await signIn(page);
  await messageBox(page).click();
  const width = async () => (await page.locator("[data-chat-pane]").boundingBox())?.width;
  // Measured while the chat stands alone. The later positions are counted from this width, and a
  // folded work area has to give it back exactly.
  const fullWidth = (await width()) ?? 0;
  const grab = async () => {
    await page.locator("[data-chat-work-divider]").hover({ position: { x: 9, y: 300 } });
    await page.mouse.down();
  };
  /** The pointer holds the line itself, which begins where the column ends. */
  const dragTo = (size: number) =>
    page.mouse.move((page.viewportSize()?.width ?? 0) - fullWidth + size, 300, { steps: 10 });

  await page.keyboard.press("Control+p");
  await workArea(page).waitFor();
  expect(await width()).toBe(460);
  await grab();
  // The column starts at the viewport's width less the full width. With 1280 and 1000 that is 280,
  // so a size of 500 puts the pointer at 780.
  await dragTo(500);
  await page.mouse.up();
  expect(await width()).toBe(500);

  // Puts the keyboard into the work area, so that folding it has a focus to pass on.
  await workArea(page).getByRole("heading").click();
  await grab();
  await dragTo(fullWidth - 230);
  await page.mouse.up();
  await workArea(page).waitFor({ state: "detached" });
  // What is folded away leaves the keyboard to what is still there.
  await messageBox(page).and(page.locator(":focus")).waitFor();
  expect(await width()).toBe(fullWidth);
  // The width that comes back is the 500 from before the folding drag, not the size at which that
  // drag ended.
  await button(page, "Show work area").click();
  expect(await width()).toBe(500);

  await grab();
  await dragTo(230);
  await page.mouse.up();
  await expect.poll(async () => (await workArea(page).boundingBox())?.width).toBe(fullWidth);
  await button(page, "Restore work area").click();
  await expect.poll(width).toBe(500);
  // Who goes on with a message gets the chat back.
  await button(page, "Maximize work area").click();
  // Typing has to wait until the chat is really folded, or the keys would prove nothing about its
  // return.
  await button(page, "Restore work area").waitFor();
  await page.keyboard.type("hello");
  await messageBox(page).getByText("hello", { exact: true }).waitFor();
  await expect.poll(width).toBe(500);
});

journey(
  "links that need care ask first, or say why they open nothing",
  async ({ page, context, ownService: { url }, expect }) => {
    await showLinks(page, { url });
    const path = "/messaging/setup/complete";
    let requestCount = 0;
    // Adds 1 for a request to this path and 0 for others.
    page.on("request", (request) => (requestCount += Number(request.url().endsWith(path))));
    const connect = async (number: number, answer = "Connect") => {
      await link(page, number).click();
      const question = page.getByRole("dialog", { name: "Connect this chat app to Home?" });
      await question.getByRole("button", { name: answer }).click();
    };
    // The answer Cancel must send nothing. With the one failing try after it the count is 1, which
    // also shows that the failure was not tried again unasked.
    await connect(9, "Cancel");
    await ask(url, "POST /dev/faults", { method: "POST", path, status: 500, times: 1 });
    await connect(9);
    await page.getByText("This failure was asked for.").waitFor();
    expect(requestCount).toBe(1);
    await connect(10);
    await page
      .getByText("This link has expired. Send Tovane any message to get a new one.")
      .waitFor();
    // The same link works after its failure, so a failed try does not use it up.
    await connect(9);
    await page.getByText("You're all set. Tovane is answering in your Slack chat.").waitFor();

    // The replaced window.open notes the addresses and opens nothing. The handle refers to the
    // array in the page, so a later read sees what was added since; a reload in between would lose
    // it.
    const handedOn = await page.evaluateHandle(() => {
      const addresses: unknown[] = [];
      Object.assign(window, { open: (address: string) => addresses.push(address) });
      return addresses;
    });
    await link(page, 6).click();
    await page.getByText("Unknown Customize section: nowhere").waitFor();
    await link(page, 11).click();
    await page.getByText("This link doesn't lead anywhere.").waitFor();
    for (const number of [12, 13]) await link(page, number).click();
    expect(await handedOn.jsonValue()).toEqual([
      "https://example.org/",
      "mailto:someone@example.org",
    ]);
    // None of these links has opened the work area or a further browser tab.
    expect([await workArea(page).count(), context.pages().length]).toEqual([0, 1]);

    // The link opens a new thread but only offers its text: the message box is filled by the
    // button, and sent by Enter.
    await link(page, 8).click();
    await shownThread(page, "New").waitFor();
    await page.getByRole("button", { name: "Use this text" }).click();
    await messageBox(page).getByText("Hello").waitFor();
    await messageBox(page).press("Enter");
    await page.getByText("Keep your question as a file?").waitFor();
    await chatRow(page, "Hello").waitFor();
  },
);

journey("a link in the address bar opens after the sign-in", async ({ page }) => {
  await page.goto("/ref/settings/profile");
  const email = `${crypto.randomUUID().slice(0, 13)}@test.example`;
  // The account must exist before a code is asked for. The origin is taken from the page, which
  // has already been sent to the settings address.
  await ask(new URL(page.url()).origin, "POST /dev/spaces", { email, name: "Home" });
  await enterCode(page, await askForCode(page, email));
  const section = settings(page);
  await section.waitFor();
  // The main thread, which is made meanwhile, takes nobody out of the settings.
  await page.waitForFunction(() => window.__TOVANE_RUNTIME__?.panes.chat.tab);
  await section.waitFor();
  // The same address also has to work for someone who is signed in already.
  await page.goto("/ref/settings/profile");
  await section.waitFor();
});
