/*
 * Takes the vault through the whole app: signing in, storing, copying, editing, moving, deleting
 * and mentioning secrets. Most journeys open the vault first and then send "[mock:vault]", after
 * which rows such as "Orders" and "Wholesale market" are there to work with. Failures are made on
 * purpose, by stopping a service of the test's own or by asking it to fail one request. Much of
 * the control goes through shortcuts, so the tests keep checking which element has the focus.
 */
import type { Page } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import {
  button,
  emptyThread,
  messageBox,
  send,
  transcript,
  waitForSavedReply,
} from "../../helpers/page/thread-pane.ts";
import { copyingJourney, journey } from "../journey.ts";

/**
 * The mask has the same twenty dots whatever the value's length, so one constant serves every
 * field.
 */
const hidden = "•".repeat(20);

const dialog = (page: Page) => page.getByRole("dialog");
/**
 * A string name matches any part of the accessible name, so "Orders" also finds a row that reads
 * "Orders Farm · Test".
 */
const secretRow = (page: Page, name: string) => page.getByRole("option", { name });
const value = (page: Page, label: string) => page.getByRole("group", { name: label, exact: true });
/**
 * Where several text boxes carry the same name, the last one in the page is taken.
 */
const field = (page: Page, name: string) => page.getByRole("textbox", { name, exact: true }).last();

/** Signs in and opens the vault by its key. */
async function openVault(page: Page, options?: Parameters<typeof signIn>[1]) {
  // The width matters: at 1100 pixels, as a later journey shows, the list of secrets is no longer
  // on the page, and the row lookups here would find nothing.
  await page.setViewportSize({ width: 1700, height: 900 });
  const account = await signIn(page, options);
  // The shortcut is pressed only after the empty thread is shown, so that the app is there to
  // receive it.
  await emptyThread(page).waitFor();
  await page.keyboard.press("Control+Shift+k");
  await page.getByRole("tab", { name: "Vault", selected: true }).waitFor();
  return account;
}

/** The value of a field is hidden, and can't be typed into, until the field has the keyboard. */
async function fill(page: Page, name: string, text: string) {
  // Focus has to come first, because fill waits for an editable element and a masked field isn't
  // one yet.
  await field(page, name).focus();
  await field(page, name).fill(text);
}

copyingJourney(
  "a login stays in its form until it is stored, and shows no value unasked",
  async ({ page, otherPage, ownService, expect }) => {
    const { url } = ownService;
    const { email } = await openVault(page, { url });
    await button(page, "Add your first secret").click();
    // The combined locator matches only if the field is also the focused element, so waiting for
    // it is a check of the focus.
    await field(page, "Name").and(page.locator(":focus")).waitFor();
    await page.keyboard.press("Escape");
    // Closing the form gives the focus back to the button that opened it. From there Control+c,
    // with no text selected, opens the form again.
    await button(page, "Add your first secret").and(page.locator(":focus")).waitFor();
    await page.keyboard.press("Control+c");
    await field(page, "Name").and(page.locator(":focus")).waitFor();
    await page.keyboard.type("Market");
    await button(page, "Type").click();
    await page.getByRole("option", { name: "Login" }).click();
    await fill(page, "Password", "open sesame");
    await fill(page, "TOTP secret (optional)", "JBFHX9CSUMMI2IFV");
    await button(page, "Add field").click();
    await page.getByRole("menuitem", { name: "Account" }).click();
    await page.getByRole("menuitem", { name: "Password", exact: true }).click();
    await fill(page, "password_2", "2580");

    // With the service down the save must fail in the open form, and the name typed there must
    // survive for the second attempt.
    await ownService.stop();
    await button(page, "Save").click();
    await dialog(page).getByRole("alert").waitFor();
    expect(await field(page, "Name").inputValue()).toBe("Market");
    await ownService.restart();
    // The other browser opens the vault before the save succeeds, so the new row has to reach it
    // without a reload.
    await openVault(otherPage, { url, email });
    await button(page, "Save").click();
    await secretRow(otherPage, "Market").waitFor();
    await value(otherPage, "Password").getByText(hidden).waitFor();

    // After the reload the values come from what was stored, not from what the form still held.
    await page.reload();
    // Also before anything is revealed the first "Copy" there gives a code, and not its key.
    await value(page, "Totp Secret").getByRole("button", { name: "Copy" }).first().click();
    await value(page, "Totp Secret")
      .getByText(/^\d{3} \d{3}$/)
      .waitFor();
    // The code is displayed in two groups, as in "123 456", but copied without the space so that
    // it can be pasted as it is.
    expect(await page.evaluate(() => navigator.clipboard.readText())).toMatch(/^\d{6}$/);
    await value(page, "Password").getByRole("button", { name: "Copy" }).click();
    await value(page, "Password").getByText("Copied!").waitFor();
    expect(await page.evaluate(() => navigator.clipboard.readText())).toBe("open sesame");
    // Copying doesn't reveal: once the "Copied!" notice is over, the mask is back in its place.
    await value(page, "Password").getByText(hidden).waitFor();

    await page.keyboard.press("Control+e");
    await fill(page, "Password", "abracadabra");
    await page.keyboard.press("Control+s");
    await value(page, "Password").getByRole("button", { name: "Reveal" }).click();
    await value(page, "Password").getByText("abracadabra").waitFor();
    // The field named "password_2" in the form is labelled "Password 2" when shown. Its value must
    // come through an edit that touched only the first password.
    await value(page, "Password 2").getByRole("button", { name: "Reveal" }).click();
    await value(page, "Password 2").getByText("2580").waitFor();
  },
);

journey("what was typed for a secret goes only when the user says so", async ({ page, expect }) => {
  await openVault(page);
  await send(page, "[mock:vault]");
  // Waits for the question, answers it, and waits until no dialog is left, so that the next step
  // can't meet the old question.
  const answer = async (name: string) => {
    await dialog(page).getByText("Discard changes?").waitFor();
    await dialog(page).getByRole("button", { name }).click();
    await dialog(page).waitFor({ state: "detached" });
  };
  await secretRow(page, "Wholesale market").click();
  await page.keyboard.press("Control+e");
  await field(page, "Name").and(page.locator(":focus")).fill("Retail");
  // Choosing another row, closing with Control+w and pressing Escape are three ways out of the
  // form. Each must ask, and "Cancel" must leave "Retail" in place each time.
  await secretRow(page, "Orders").click();
  await answer("Cancel");
  await page.keyboard.press("Control+w");
  await answer("Cancel");
  await page.keyboard.press("Escape");
  await answer("Cancel");
  expect(await field(page, "Name").inputValue()).toBe("Retail");
  await secretRow(page, "Orders").click();
  await answer("Discard");
  await page.getByRole("heading", { name: "Orders" }).waitFor();
  // The old name in the list shows that the discarded "Retail" was never stored.
  await secretRow(page, "Wholesale market").waitFor();
});

journey(
  "a narrow page has the same secret and all that sorts secrets",
  async ({ page, expect }) => {
    await openVault(page);
    await send(page, "[mock:vault]");
    await secretRow(page, "Orders").click();
    // Narrowing the page removes the list but keeps the opened secret, so the heading must still
    // be there.
    await page.setViewportSize({ width: 1100, height: 800 });
    await page.getByRole("listbox", { name: "Secrets" }).waitFor({ state: "detached" });
    await page.getByRole("heading", { name: "Orders" }).waitFor();

    const chooseInMenu = async (name: string) => {
      await button(page, "Collection actions").click();
      await page.getByRole("menuitem", { name }).click();
    };
    // The order counts: the collection "Farm" is made first, so that the environment "Test" can be
    // made within it.
    for (const [kind, name] of Object.entries({ collection: "Farm", environment: "Test" })) {
      await chooseInMenu(`New ${kind}`);
      await dialog(page).getByRole("textbox").first().fill(name);
      await page.keyboard.press("Enter");
      await dialog(page).waitFor({ state: "detached" });
    }
    // A new environment is selected at once, which its pressed state tells.
    await button(page, "Test").and(page.locator("[aria-pressed=true]")).waitFor();

    const facts = () => page.getByRole("definition").allInnerTexts();
    await button(page, "Collection").click();
    await page.getByRole("option", { name: "All" }).click();
    // With the list gone from the narrow page, "/" brings the rows back for the right click.
    await page.keyboard.press("/");
    await secretRow(page, "Orders").click({ button: "right" });
    await page.getByRole("menuitem", { name: "Move to…" }).click();
    // Collection comes before environment here too, as the choice of environments depends on the
    // collection.
    for (const [label, name] of Object.entries({ Collection: "Farm", Environment: "Test" })) {
      await dialog(page).getByRole("button", { name: label }).click();
      await page.getByRole("option", { name }).click();
    }
    await dialog(page).getByRole("button", { name: "Move" }).click();
    await dialog(page).waitFor({ state: "detached" });
    // Under "All" a row also names its place, so this lookup succeeds only after the move has
    // reached the list.
    await secretRow(page, "Orders Farm · Test").click();
    expect(await facts()).toEqual(expect.arrayContaining(["Farm", "Test"]));

    await page.keyboard.press("/");
    await secretRow(page, "Orders Farm · Test").click({ button: "right" });
    await page.getByRole("menuitem", { name: "Edit" }).click();
    await field(page, "Name").waitFor();
  },
);

journey(
  "a collection is deleted by its name, and comes back with its secrets when that fails",
  async ({ page, ownService: { url }, expect }) => {
    const { spaceId } = await openVault(page, { url });
    await send(page, "[mock:vault]");
    // The group "Apps" starts collapsed, and "Shop" can be clicked only after it is opened. The
    // pattern is tied to the start of the name, so text that follows "Apps" does no harm.
    await page.getByRole("button", { name: /^Apps/, expanded: false }).click();
    await button(page, "Shop").click({ button: "right" });
    await page.getByRole("menuitem", { name: "Delete" }).click();
    const path = `/spaces/${spaceId}/secrets/collections/*`;
    // The fault must be set before the deletion is confirmed. It hits one DELETE below the
    // collections path of this space, and requests after that go through.
    await ask(url, "POST /dev/faults", { method: "DELETE", path, status: 500, times: 1 });
    const confirm = dialog(page).getByRole("button", { name: "Delete" });
    await dialog(page).getByRole("textbox").fill("Sho");
    // Waiting more than ten seconds with "Sho" typed shows that time alone doesn't enable the
    // button; only the full name does.
    await page.waitForTimeout(10_500);
    expect(await confirm.isDisabled()).toBe(true);
    // Typed without focusing again, so the text box must have kept the keyboard through the wait.
    // "Sho" becomes "Shop".
    await page.keyboard.type("p");
    await confirm.click();
    await page.getByText("This failure was asked for.").waitFor();
    // The row returns with its collection and environment, so the failed deletion has undone the
    // removal of the secrets as well.
    await secretRow(page, "Orders Shop · Production").waitFor();
  },
);

journey(
  "the keyboard goes on in the vault where a save has failed or a search has found nothing",
  async ({ page, ownService: { url } }) => {
    const { spaceId } = await openVault(page, { url });
    await send(page, "[mock:vault]");
    await secretRow(page, "Wholesale market").click();
    await page.keyboard.press("Control+e");
    const focusedName = field(page, "Name").and(page.locator(":focus"));
    await focusedName.fill("Retail");
    const path = `/spaces/${spaceId}/secrets/*`;
    // Only the first PUT fails. The second Control+s sends the same form again and succeeds.
    await ask(url, "POST /dev/faults", { method: "PUT", path, status: 500, times: 1 });
    await page.keyboard.press("Control+s");
    await page.getByText("This failure was asked for.").waitFor();
    // The focus must be back in the name field after the failure, or the next shortcut would have
    // no form to save.
    await focusedName.waitFor();
    await page.keyboard.press("Control+s");
    await page.getByRole("heading", { name: "Retail" }).waitFor();

    await page.keyboard.press("/");
    await page.keyboard.type("zebra");
    await page.getByText("No matches").waitFor();
    await page.keyboard.press("Escape");
    await page.keyboard.press("Tab");
    // After an empty search, Escape and Tab must put the focus on something inside a private area
    // of the page, not lose it.
    await page.locator("[data-private] :focus").waitFor();
  },
);

journey(
  "a mentioned secret opens in the vault, also first thing after a reload",
  async ({ page, expect }) => {
    await openVault(page);
    await send(page, "[mock:vault]");
    await waitForSavedReply(page);
    await messageBox(page).pressSequentially("@whole");
    await page
      .getByRole("listbox", { name: "Mentions" })
      .getByRole("option", { name: "Wholesale" })
      .click();
    // The wait is set up before Enter is pressed, since the request could otherwise be gone before
    // anyone listens.
    const posted = page.waitForRequest((request) => request.url().endsWith("/chat/stream"));
    await messageBox(page).press("Enter");
    expect((await posted).postData()).toMatch(/\[Wholesale market\]\([^)]*secret[^)]*\)/);
    await page.keyboard.press("Control+Shift+k");
    // The vault's tab is closed before the reload, so the link in the transcript has to open the
    // vault by itself.
    await page.keyboard.press("Control+w");
    await page.reload();
    await transcript(page).getByRole("link", { name: "Wholesale market" }).click();
    await page.getByRole("heading", { name: "Wholesale market" }).waitFor();
  },
);
