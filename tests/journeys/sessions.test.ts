/*
 * Holds one account in two tabs and another in a third, and logs out from one of the two. Its twin
 * must ask for a sign-in and lose its cached files, while the third tab goes on uploading.
 */
import { expect } from "vitest";
import { journey } from "./journey.ts";
import { addBookmarks, bookmarksIn, waitForUploads } from "./local-database.ts";
import { openSpace } from "./sidebar.ts";
import { openSignedIn, signIn } from "./sign-in.ts";

journey("a log-out reaches every tab of its account, and no other", async ({ context, page }) => {
  const [second, other] = [await context.newPage(), await context.newPage()];
  await signIn(other, { spaces: ["Work"] });
  const { email } = await signIn(page);
  await openSignedIn(second);
  const downloads = await page.evaluateHandle(() => caches.open("tovane-thread-files"));
  await downloads.evaluate((cache) => cache.put("/thread-file-cache/photo", new Response("dots")));

  // `void` drops the promise, so this does not wait for the log-out to end. The wait for the "Sign
  // in" button in the first tab does that instead.
  await second.evaluate(() => void window.__TOVANE_RUNTIME__?.session.logOut());
  const account = page.getByRole("region", { name: email });
  await account.getByRole("button", { name: "Sign in" }).waitFor();
  expect(await downloads.evaluate((cache) => cache.keys())).toEqual([]);
  await addBookmarks(other, ["still here"]);
  await waitForUploads(other);

  // The tab that was logged out goes over to the account that another tab has open.
  await page.getByRole("button", { name: "Work" }).click();
  await openSpace(page, "Work").waitFor();
  expect(await bookmarksIn(page)).toEqual(["still here"]);
});
