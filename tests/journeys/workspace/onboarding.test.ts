/*
 * Leads new accounts through the steps between sign-in and the first chat: a question, the tools,
 * and the place to talk to the assistant. Signing in with an empty list of spaces is what brings
 * the steps up. The first journey goes straight through and checks that they do not come back
 * after a reload. The others cover failing requests, a draft written before the sign-in, and a
 * service that has no room left.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import { waitForRows, waitForSync } from "../../helpers/page/local-database.ts";
import { panelsOf } from "../../helpers/page/panels.ts";
import { chatRow } from "../../helpers/page/sidebar.ts";
import { askForCode, enterCode, signIn } from "../../helpers/page/sign-in.ts";
import {
  button,
  emptyThread,
  messageBox,
  shownThread,
  textIn,
} from "../../helpers/page/thread-pane.ts";
import { startService } from "../../helpers/service-process.ts";
import { journey } from "../journey.ts";

const heading = (page: Page, name: string) => page.getByRole("heading", { name });
/**
 * The step goes into the SQL as it is, so a null is passed as the word NULL. IS is needed because
 * an equals sign never matches a null.
 */
const waitForStoredStep = (page: Page, step: string) =>
  waitForRows(page, 1, `SELECT id FROM settings WHERE onboarding_step IS ${step}`);

journey("a new user is led to the assistant, once", async ({ expect, page }) => {
  await signIn(page, { spaces: [] });
  await heading(page, "How did you hear about Tovane?").waitFor();
  await button(page, "Social media").click();
  await heading(page, "Connect your tools").waitFor();
  // The first answer also creates the space. It has to be there before the reload, which must come
  // back to the second step and not the first.
  await waitForRows(page, 1, "SELECT id FROM spaces WHERE name = 'My space'");
  await page.reload();
  await page.getByPlaceholder("Search tools").fill("zither");
  await page.getByText('No tools match "zither".').waitFor();
  expect(await button(page, "Continue").isDisabled()).toBe(true);

  await button(page, "Skip for now").click();
  await button(page, "WhatsApp").waitFor();
  // The wait is set up before the click, or a quick request could slip by unseen.
  const scan = page.waitForRequest("**/automations/work-scan");
  await button(page, "Chat here in Tovane").click();
  expect((await scan).postDataJSON()).toMatchObject({ runNow: true });
  await shownThread(page, "Tovane").waitFor();
  await messageBox(page).and(page.locator(":focus")).waitFor();
  // Typed without a click, to show that the assistant's message box already has the cursor.
  await page.keyboard.type("H");
  expect(await textIn(messageBox(page))).toBe("H");

  // A null means that no step is left. Reloading before it is stored could bring the steps up
  // again.
  await waitForStoredStep(page, "NULL");
  await page.reload();
  await waitForSync(page);
  await messageBox(page).click();
  expect(await button(page, "Log out").count()).toBe(0);
  // Only what was loaded since the reload is listed, so this shows that a finished user no longer
  // fetches the code of the steps.
  const scripts = await page.evaluate(() => performance.getEntries().map(({ name }) => name));
  expect(scripts.filter((name) => /onboarding-steps|chat-app-channels/.test(name))).toEqual([]);
});

journey(
  "each step tells its failure, and a chat app ends the last",
  async ({ context, expect, page, ownService }) => {
    const { url } = ownService;
    const fail = (fault: object) => ask(url, "POST /dev/faults", fault);
    const alert = (text: string) => page.getByRole("alert").getByText(text).waitFor();
    await signIn(page, { url, spaces: [] });
    // The fault holds for one request, so the first Skip fails and the second one goes through.
    await fail({ method: "POST", path: "/spaces", status: 500, times: 1 });
    await button(page, "Skip").click();
    await alert("This failure was asked for.");

    // With the sync held back, the new space's agent does not reach the page in time, and choosing
    // the chat has to say so. Setting the fault to zero times ends the delay.
    const sync = { method: "GET", path: "/sync/connection" };
    await fail({ ...sync, delayMs: 60_000 });
    await button(page, "Skip").click();
    await button(page, "Skip for now").click();
    await button(page, "Chat here in Tovane").click();
    await alert("The space has no Tovane agent yet");
    await fail({ ...sync, times: 0 });

    // The setup opens in a page of its own, so the wait for it has to start before the click.
    const opened = context.waitForEvent("page");
    await button(page, "WhatsApp").click();
    const setup = await opened;
    await heading(setup, "Add Tovane to WhatsApp").waitFor();
    await button(setup, "Connect").click();
    await heading(setup, "Your chat with Tovane").waitFor();
    // Nothing is clicked in the first page here. It moves on by itself once the chat app is
    // connected.
    await emptyThread(page).waitFor();
    await waitForRows(
      page,
      1,
      "SELECT id FROM messaging_agent_accounts WHERE provider = 'whatsapp'",
    );
    expect(await button(page, "Log out").count()).toBe(0);
  },
);

journey("what was written before the sign-in stays in view", async ({ desktop }) => {
  const page = await desktop.start();
  await messageBox(page).click();
  await page.keyboard.type("Half a thought");
  await button(page, "Sign in").click();
  // On the desktop the sign-in form is in a separate page from the message box, so the code is
  // entered there.
  const panels = await panelsOf(page);
  await enterCode(panels, await askForCode(panels, `${crypto.randomUUID()}@test.example`));
  await button(page, "Skip").click();
  await button(page, "Skip for now").click();
  await button(page, "Chat here in Tovane").click();
  // Matches only while the message box has the cursor and holds the draft. It is looked up anew
  // each time, so it serves again at the end.
  const written = messageBox(page).and(page.locator(":focus")).getByText("Half a thought");
  await written.waitFor();

  // Goes away to the assistant's chat and back, to see that the draft belongs to the new
  // conversation and is still kept there.
  await chatRow(page, "Tovane").click();
  await shownThread(page, "Tovane").waitFor();
  await button(page, "Create").click();
  await panels.getByRole("menuitem", { name: "New conversation" }).click();
  await written.waitFor();
});

journey(
  "without room for a space, a new user is on the waitlist",
  async ({ page, onTestFinished }) => {
    const data = mkdtempSync(join(tmpdir(), "full-service-"));
    const { url, stop } = await startService({ data, env: { SERVICE_MAX_SPACES: "0" } });
    // The service has to stop before its data folder is deleted under it.
    onTestFinished(async () => {
      await stop();
      rmSync(data, { recursive: true });
    });
    const { email } = await signIn(page, { url, spaces: [] });
    await heading(page, "You're on the waitlist").waitFor();
    // No space after "notify", because the address is in an element of its own and the texts are
    // joined as they are.
    await page.getByText(`We'll notify${email}`).waitFor();
  },
);
