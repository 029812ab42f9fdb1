/*
 * Checks whom a log-out reaches and what it must ask before it throws something away. Tabs of one
 * context share their storage, so several accounts can be signed in side by side. The later
 * journeys leave an unsent message or a draft behind, try to log out and expect a question that
 * names the loss.
 */
import { expect } from "vitest";
import { addBookmarks, bookmarksIn, waitForUploads } from "../../helpers/page/local-database.ts";
import { chooseInAccountMenu, openSpace } from "../../helpers/page/sidebar.ts";
import { openSignedIn, signIn } from "../../helpers/page/sign-in.ts";
import { button, messageBox, openMainThread, send } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

journey("a log-out reaches every tab of its account, and no other", async ({ context, page }) => {
  const [second, other] = [await context.newPage(), await context.newPage()];
  // The other account signs in first, so that openSignedIn below meets the account of page as the
  // latest one.
  await signIn(other, { spaces: ["Work"] });
  const { email } = await signIn(page);
  await openSignedIn(second);
  // The handle keeps the opened cache within reach, so its entries can be read again after the
  // log-out.
  const downloads = await page.evaluateHandle(() => caches.open("tovane-thread-files"));
  await downloads.evaluate((cache) => cache.put("/thread-file-cache/photo", new Response("dots")));

  // The void drops the promise, so this call does not wait for the log-out. Its effect is awaited
  // in the other tab.
  await second.evaluate(() => void window.__TOVANE_RUNTIME__?.session.logOut());
  const account = page.getByRole("region", { name: email });
  await account.getByRole("button", { name: "Sign in" }).waitFor();
  expect(await downloads.evaluate((cache) => cache.keys())).toEqual([]);
  // Shows that the other account can still write and upload, not merely that its page is still
  // standing.
  await addBookmarks(other, ["still here"]);
  await waitForUploads(other);

  // The tab that was logged out goes over to the account that another tab has open.
  await page.getByRole("button", { name: "Work" }).click();
  await openSpace(page, "Work").waitFor();
  expect(await bookmarksIn(page)).toEqual(["still here"]);
});

journey(
  "no log-out loses a message unasked, also that of another account",
  async ({ context, expect, page }) => {
    const first = await openMainThread(page);
    // Cuts off both ways by which the message could leave, so it stays unsent for the rest of the
    // journey.
    await context.route(/\/(sync|chat\/stream)$/, (route) => route.abort());
    await send(page, "Still to be sent");
    await page.getByText("Still to be sent").waitFor();
    const second = await signIn(page, { spaces: ["Work"] });
    await openSpace(page, "Work").waitFor();

    await chooseInAccountMenu(page, "Switch account", "Manage accounts");
    await button(page, `Options for ${first.email}`).click();
    await page.getByRole("menuitem", { name: "Log out" }).click();
    await button(page, "Log out").click();
    // A locator searches anew at each use, so it serves for both questions.
    const question = page.getByText(/^1 message .*would be lost/);
    await question.waitFor();
    await button(page, "Cancel").click();
    // Asking about the first account must not have moved the tab away from the second.
    const user = () => page.evaluate(() => window.__TOVANE_RUNTIME__?.session.user?.id);
    await expect.poll(user).toBe(second.userId);

    // Now the account with the message is the open one, and its log-out is reached through another
    // menu. The same question has to come.
    await page.getByRole("region", { name: first.email }).getByText("Home").click();
    await openSpace(page, "Home").waitFor();
    await chooseInAccountMenu(page, "Switch account", "Manage accounts");
    await button(page, "More options").click();
    await page.getByRole("menuitem", { name: "Log out" }).click();
    await question.waitFor();
  },
);

journey("a log-out loses no draft unasked", async ({ page }) => {
  await openMainThread(page);
  await messageBox(page).click();
  await page.keyboard.type("Half a thought");
  await chooseInAccountMenu(page, "Log out");
  await button(page, "Log out").click();
  await page.getByText("1 unsent draft would be lost.").waitFor();
  // Declining must leave the draft where it was, which the next line reads from the message box.
  await button(page, "Cancel").click();
  await messageBox(page).getByText("Half a thought").waitFor();
});
