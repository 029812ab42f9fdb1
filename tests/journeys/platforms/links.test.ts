/*
 * Follows links from a reply, a web page and an app inside the desktop program, and checks where
 * they lead and who has the keyboard afterwards. The first journey sorts addresses by scheme: web
 * addresses open in the program, mail goes outside, and the rest goes nowhere. The other two let a
 * page open one of the program's own links at the first letter typed, then look where the
 * following letters arrive.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { DesktopKeyboard } from "../../helpers/desktop-keyboard.ts";
import { startWithApp } from "../../helpers/page/sample-app.ts";
import { tabNamed } from "../../helpers/page/tab-strip.ts";
import {
  emptyThread,
  messageBox,
  play,
  shownThread,
  textIn,
  transcript,
} from "../../helpers/page/thread-pane.ts";
import { openAddresses, siteOn, webPage } from "../../helpers/page/web-pages.ts";
import { journey } from "../journey.ts";

journey("each link opens where it belongs", async ({ desktop, expect, onTestFinished }) => {
  const site = createServer((_, response) => {
    response.setHeader("Content-Type", "text/html");
    response.end(`<a href="mailto:b@example.org">write</a> <a href="file:///etc/hosts">steal</a>
      <a href="meet:b">meet</a>`);
  });
  onTestFinished(() => void site.close());
  await once(site.listen(0, "127.0.0.1"), "listening");
  const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;

  await desktop.storeAccount();
  const page = await desktop.start();
  await emptyThread(page).waitFor();
  const links = `[file](file:///etc/passwd) [call](meet:a) [mail](mailto:a@example.org) [web](${url})`;
  await play(page, { text: links });
  // The message has the same ones as the reply.
  for (const name of ["file", "call", "mail", "web"])
    await transcript(page).getByRole("link", { name }).nth(1).click();
  // "file", "call" and "mail" were clicked before, so this list also shows that none of them
  // opened a page.
  await expect.poll(() => openAddresses(page)).toEqual([url]);

  const tab = await webPage(page, url);
  // Without a display nobody can be asked whether another program may start.
  for (const name of ["steal", "meet", "write"]) await tab.getByText(name).click();
  const mails = ["mailto:a@example.org", "mailto:b@example.org"];
  // "write" is clicked last, so "steal" and "meet" have had their turn when its address arrives.
  // The exact list leaves no room for theirs.
  await expect.poll(() => desktop.openedOutside).toEqual(mails);
  expect(tab.url()).toBe(url);
});

journey(
  "who types in a web page goes on there when that wants to open a link of ours",
  async ({ desktop, expect }) => {
    await desktop.storeAccount();
    const page = await desktop.start();
    await play(page, { text: `[web](${siteOn(desktop.serviceUrl)}/form)` });
    await transcript(page).getByRole("link", { name: "web" }).last().click();
    const site = await webPage(page, `${siteOn(desktop.serviceUrl)}/form`);
    const field = site.getByLabel("Name");
    await field.evaluate((input) => {
      // The first letter sets off the link, and the rest of the sentence comes while the program
      // deals with it. `once` keeps further letters from opening it again.
      input.addEventListener("input", () => open("tovane-local://new"), { once: true });
    });
    await field.click();
    const keyboard = await DesktopKeyboard.of(desktop);
    const sentence = "I am no robot";
    await keyboard.type(sentence);
    await expect.poll(() => field.inputValue()).toBe(sentence);
    // No new thread and an empty message box: the link was not followed, and no letter strayed
    // there.
    expect([await shownThread(page, "New").count(), await textIn(messageBox(page))]).toEqual([
      0,
      "",
    ]);
    keyboard.close();
  },
);

journey(
  "a shell that an app opens takes no letters before the user presses something",
  async ({ desktop, expect }) => {
    const { page, app } = await startWithApp(desktop);
    // The terminal is to run on this device, so its computer has to be online first.
    await page.waitForFunction(
      () =>
        window.__TOVANE_RUNTIME__?.computer.currentDeviceComputer?.connection_state === "online",
    );
    await page.evaluate(() => {
      const { computer, terminal } = window.__TOVANE_RUNTIME__ ?? {};
      void terminal?.openTerminal({ computerId: computer?.deviceComputerId ?? "" });
    });
    await page.locator(".xterm-screen").waitFor();
    // The terminal just opened is the active tab, and its id makes the link. This has to be read
    // before the app's tab is chosen below.
    const link = await page.evaluate(() => {
      const tab = window.__TOVANE_RUNTIME__?.panes.work.activeTab;
      return `tovane-local://tab/terminal/${tab?.id}`;
    });
    await tabNamed(page, "collects good ideas").click();
    const field = app.getByRole("textbox");
    // The link is handed over as an argument, because the function runs in the page and cannot see
    // the test's variables.
    await field.evaluate((input, link) => {
      input.addEventListener("input", () => open(link), { once: true });
    }, link);
    await field.click();
    const keyboard = await DesktopKeyboard.of(desktop);
    await keyboard.type("a");
    // Losing the focus is the sign that the link took effect, so "robot" is typed only after that.
    await expect.poll(() => app.evaluate(() => document.hasFocus())).toBe(false);
    await keyboard.type("robot");
    await page.locator(".xterm-screen").click();
    await keyboard.type("person");
    const line = page.locator(".xterm-rows");
    // The prompt must be followed directly by "person". Had the shell taken the earlier letters,
    // the line would read "robotperson" and not match.
    await expect.poll(() => line.textContent()).toMatch(/[#$] person/);
    keyboard.close();
  },
);
