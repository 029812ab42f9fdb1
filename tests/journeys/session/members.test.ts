/*
 * Follows the members page of a space from both sides: an admin in one browser, and the invited
 * colleague in another whose page has to change without a reload. The first journey goes from the
 * invitation through promotion to removal, and each step builds on the list that the one before
 * has left. The second fills a space with forty members to check that every row is really in the
 * page and can be reached by keyboard.
 */
import type { Page, Route } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import { apiTokenOf, signIn } from "../../helpers/page/sign-in.ts";
import { journey } from "../journey.ts";

async function openMembers(page: Page) {
  await page.goto("/ref/settings/members");
  return page.getByRole("region", { name: "Members" });
}

journey(
  "an admin invites a colleague, makes them an admin and sends them away",
  async ({ page, otherPage, expect }) => {
    const { email, url } = await signIn(page);
    const members = await openMembers(page);
    // The row name matches as a part of a button's name, so last() settles on one if several fit.
    // The entry is looked for in the whole page, as the menu need not be inside the region.
    const choose = async (row: string, entry: string) => {
      await members.getByRole("button", { name: row }).last().click();
      await page.getByRole("menuitem", { name: entry }).click();
    };
    const address = page.getByRole("textbox", { name: "Email" });
    // The handler only hands over the route, so the request for the dialog's code hangs until
    // route.continue(). What is typed meanwhile must end up in the address field.
    const held = new Promise<Route>((resolve) => page.route(/\/invite-member-/, resolve));
    await members.getByRole("button", { name: "Invite member" }).click();
    const route = await held;
    await page.keyboard.type("anna b");
    await route.continue();
    await expect.poll(() => address.inputValue()).toBe("anna b");
    const role = page.getByRole("button", { name: "Role" });
    // Matches "Member" only while it has the focus, so a key press on it waits until the open list
    // is ready for keys.
    const firstRole = page.getByRole("option", { name: "Member" }).and(page.locator(":focus"));
    await address.press("Tab");
    await role.and(page.locator(":focus")).press("Enter");
    await firstRole.press("ArrowDown");
    await page.keyboard.press("Enter");
    await role.getByText("Admin").waitFor();
    await role.and(page.locator(":focus")).press("Enter");
    // The list starts at "Member" again although "Admin" was chosen, and Enter sets the role back.
    // The last answer below, "Invited as member", depends on this.
    await firstRole.press("Enter");
    const colleague = `${crypto.randomUUID().slice(0, 13)}@test.example`;
    const answers = [
      ["nobody", "Enter a valid email address"],
      [email, "This person is a member of the space already."],
      [colleague, "Invited as member"],
    ] as const;
    for (const [typed, answer] of answers) {
      await address.fill(typed);
      await address.press("Enter");
      await page.getByText(answer).waitFor();
    }

    const account = await signIn(otherPage, { email: colleague });
    const others = await openMembers(otherPage);
    for (const list of [members, others]) await list.getByText("Members (2)").waitFor();
    const inviteButton = others.getByRole("button", { name: "Invite member" });
    // count() does not wait. The zero means something only because the list has been awaited
    // above.
    expect(await inviteButton.count()).toBe(0);
    await choose(`Options for ${colleague}`, "Promote to admin");
    await inviteButton.waitFor();

    await choose(`Options for ${colleague}`, "Remove member");
    await page.getByText(`${colleague} will lose access to the space.`).waitFor();
    await page.getByRole("button", { name: "Remove", exact: true }).click();
    await members.getByText("Members (1)").waitFor();
    // The removed row took its button with it, so the focus has to move to the one that is left.
    await members
      .getByRole("button", { name: "Options for" })
      .and(page.locator(":focus"))
      .waitFor();
    await otherPage.getByText("How did you hear about").waitFor();
    // Asks the service as well, with the colleague's own token: losing access must not be a matter
    // of the page alone.
    const trash = `GET /spaces/${account.spaceId}/fs/trash`;
    expect((await ask(url, trash, null, await apiTokenOf(account))).status).toBe(404);
  },
);

journey("Tab and the browser's own search reach every member", async ({ page }) => {
  const { url, spaceId } = await signIn(page);
  // With the person who signed in, 39 colleagues make the 40 members awaited below.
  const colleagues = Array.from({ length: 39 }, () => `${crypto.randomUUID()}@test.example`);
  for (const email of colleagues) await ask(url, "POST /dev/spaces", { email, spaceId });
  const members = await openMembers(page);
  await members.getByText("Members (40)").waitFor();
  const menus = members.getByRole("button", { name: "Options for" });
  await menus.first().focus();
  // Goes from row 0 to row 39 in 39 presses, which works only if each row is a single stop for
  // Tab.
  for (let row = 1; row < 40; row++) await page.keyboard.press("Tab");
  await menus.nth(39).and(page.locator(":focus")).waitFor();

  // Opens the page afresh, so the last row has to be there without any focus having moved towards
  // it.
  await openMembers(page);
  await menus.nth(39).waitFor();
});
