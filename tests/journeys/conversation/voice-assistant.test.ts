import type { Page } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import { panelsOf } from "../../helpers/page/panels.ts";
import { chatRow } from "../../helpers/page/sidebar.ts";
import { messageBox, textIn, transcript } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

/** By the key, while nothing takes typing. */
async function speak(page: Page) {
  await messageBox(page).blur();
  await page.keyboard.down("Backquote");
  const notice = (await panelsOf(page)).getByText("Listening…");
  await notice.waitFor();
  // The recorder has nothing to give before its first packet is full.
  await page.waitForTimeout(300);
  await page.keyboard.up("Backquote");
  await notice.waitFor({ state: "detached" });
}

journey("what is said goes to a chat of its own", async ({ ownDesktop, ownService, expect }) => {
  await ownDesktop.storeAccount();
  const page = await ownDesktop.start();
  await messageBox(page).pressSequentially("half a `message");

  // The first is written down last, and still names the chat.
  const late = { method: "POST", path: "/transcribe", delayMs: 2000, times: 1 };
  await ask(ownService.url, "POST /dev/faults", late);
  for (const _ of [1, 2]) await speak(page);
  await chatRow(page, "dictation 1").waitFor();
  await ownService.stop();
  await speak(page);
  const panels = await panelsOf(page);
  await panels.getByText("Couldn't reach the server").waitFor();
  await ownService.restart();
  await panels.getByRole("button", { name: "Try again" }).click();
  expect(await textIn(messageBox(page))).toBe("half a `message");

  await chatRow(page, "dictation 1").click();
  // The service that was started anew counts from one.
  const requests = transcript(page).locator("[data-row=user]", { hasText: "dictation 1" });
  await expect.poll(() => requests.count()).toBe(2);
});
