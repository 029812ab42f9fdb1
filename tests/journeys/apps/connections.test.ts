/*
 * Takes the accounts of connectors through connecting, mending, disconnecting and giving up, by a
 * form or on a page outside. Where two pages are signed in with one email, what is done on the
 * first is awaited on the second. Requests to the service's "/dev" routes bring about what the
 * user can't: a connection that has to be renewed, and a request that fails. The helpers at the
 * top only act on what is on view, so the integrations or the form must be open before they are
 * called.
 */
import type { Page } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import { waitForRows } from "../../helpers/page/local-database.ts";
import { settings } from "../../helpers/page/settings-page.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import { button, play } from "../../helpers/page/thread-pane.ts";
import { journey, threadJourney } from "../journey.ts";

/**
 * A click on a locator that matches several elements is an error in Playwright, so the first group
 * of that name is taken.
 */
const card = (page: Page, name: string) => page.getByRole("group", { name, exact: true }).first();
const connect = (page: Page, name: string) =>
  card(page, name).getByRole("button", { name: "Connect account" });

async function openIntegrations(page: Page) {
  await page.keyboard.press("Control+Shift+X");
  await card(page, "Postbox").waitFor();
}

async function fillPostbox(page: Page, password: string) {
  await page.getByLabel("Email address").fill("ada@example.com");
  // The password field is reached by Tab, so it has to come right after the address in the form.
  await page.keyboard.press("Tab");
  // The line break is typed as Enter, which sends the form.
  await page.keyboard.type(`${password}\n`);
}

journey(
  "an account is connected by a form, mended and disconnected, as all devices see",
  async ({ expect, page, otherPage }) => {
    const { email, spaceId, url } = await signIn(page);
    // The same email makes the second page another device of the same user.
    await signIn(otherPage, { email });
    for (const each of [page, otherPage]) await openIntegrations(each);
    await connect(page, "Postbox").click();
    // Enter goes to whatever has the focus, so the empty form can be sent only once one of its
    // fields has it.
    await page.locator("input:focus").waitFor();
    await page.keyboard.press("Enter");
    const alert = page.getByRole("alert");
    await alert.getByText("Email address is required.").waitFor();
    await fillPostbox(page, "wrong");
    await alert.getByText("App password was not accepted.").waitFor();
    expect(await page.getByLabel("Email address").inputValue()).toBe("ada@example.com");
    // Nothing is clicked here: after the refusal the focus has to be in the password field, where
    // selecting all and typing replaces the wrong one.
    await page.keyboard.press("Control+A");
    await page.keyboard.type("right\n");
    await button(otherPage, "Postbox options").waitFor();

    for (const each of [page, otherPage]) await button(each, "Open Postbox").first().press("Enter");
    const account = (each: Page) => each.getByText("ada@example.com");
    await account(otherPage).waitFor();
    // The first drive item that belongs to an app will do, as Postbox is the only one that this
    // journey has connected.
    const installationId = await page.evaluate(async () => {
      const [row] =
        (await window.__TOVANE_RUNTIME__?.db.getAll(
          "SELECT id FROM drive_items WHERE app_id IS NOT NULL",
        )) ?? [];
      return row?.id;
    });
    await ask(url, "POST /dev/connections", { installationId, state: "reconnect_required" });
    await button(page, "Reconnect").click();
    await fillPostbox(page, "new");
    await otherPage.getByText("Needs reconnecting").waitFor({ state: "detached" });

    const path = `/spaces/${spaceId}/connections/*`;
    // The fault answers one DELETE with status 500 and is then used up. So the first try to
    // disconnect fails, and the second goes through.
    await ask(url, "POST /dev/faults", { method: "DELETE", path, status: 500, times: 1 });
    await button(page, "Account options").click();
    await page.getByRole("menuitem", { name: "Disconnect" }).click();
    await page.getByText("Disconnect failed").waitFor();
    await button(page, "Try again").click();
    for (const each of [page, otherPage]) await account(each).waitFor({ state: "detached" });
  },
);

journey(
  "what was typed for an account goes only when the user says so",
  async ({ expect, page }) => {
    await signIn(page);
    await openIntegrations(page);
    // The second click must not open a second form, as the label below would then match two fields
    // and filling it would fail.
    await connect(page, "Postbox").dblclick();
    const address = page.getByLabel("Email address");
    await address.fill("ada@example.com");
    const question = page.getByRole("dialog", { name: "Discard changes?" });
    for (const key of ["Control+i", "Control+,"]) {
      await page.keyboard.press(key);
      // The click waits until Cancel itself has the focus, so the answer that keeps the text is
      // the one the keyboard is on.
      await button(page, "Cancel").and(page.locator(":focus")).click();
      await question.waitFor({ state: "detached" });
      expect(await address.inputValue()).toBe("ada@example.com");
    }
    await page.keyboard.press("Control+,");
    await question.getByRole("button", { name: "Discard" }).click();
    await settings(page).waitFor();
    expect(await address.count()).toBe(0);
  },
);

journey(
  "an account is connected on a page outside, unless the user gives up",
  async ({ context, page }) => {
    await signIn(page);
    await openIntegrations(page);
    // The wait for the new page begins before the click, because a page that opens at once would
    // otherwise be missed.
    const pageFor = async (name: string) => {
      const opened = context.waitForEvent("page");
      await connect(page, name).click();
      return opened;
    };
    const outside = await pageFor("Notion");
    await outside.getByLabel("Account").fill("Ada’s notes");
    await button(outside, "Allow").click();
    await outside.getByText("Ada’s notes is connected.").waitFor();
    await button(page, "Notion options").waitFor();

    // The page outside is opened but left unanswered; giving up happens in the client alone, and
    // the card must then offer to connect again.
    await pageFor("Dropbox");
    await card(page, "Dropbox").getByRole("button", { name: "Cancel connection" }).click();
    await connect(page, "Dropbox").waitFor();
  },
);

threadJourney("a card in a conversation leads to the accounts of a connector", async ({ page }) => {
  await play(page, { text: "![](tovane://store/postbox)" });
  await button(page, "Manage accounts").click();
  await page.getByRole("heading", { name: "Connected accounts" }).waitFor();
  await button(page, "Integrations").click();
  await card(page, "Postbox").waitFor();
});

journey("a new user connects a tool, which the assistant may use", async ({ page }) => {
  // Without any space the user is new to the program, and is led through its first steps.
  await signIn(page, { spaces: [] });
  await button(page, "Skip").click();
  await button(page, "Connect Postbox").click();
  await fillPostbox(page, "right");
  await button(page, "Continue").click();
  await button(page, "Chat here in Tovane").waitFor();
  // Finds a row only if the list of the space's assistant holds the id of the Postbox item and
  // nothing else. With an empty list, or with a second id in it, the two JSON texts differ.
  const granted = `SELECT a.id FROM agents a JOIN drive_items d ON d.app_id = 'postbox'
    WHERE a.kind = 'space_assistant' AND a.app_installation_ids = json_array(d.id)`;
  await waitForRows(page, 1, granted);

  await button(page, "Chat here in Tovane").click();
  await button(page, "Home").click();
  await page.getByRole("region", { name: "Connected" }).getByText("Postbox").click();
  await page.getByRole("heading", { name: "Connected accounts" }).waitFor();
});
