/*
 * Follows one device through two log-outs, first that of its user and then its own. After the
 * first, computer mode keeps it online in its space, even over a restart of the program. After the
 * second it disappears from the settings that the user has open in an ordinary browser.
 */
import { panelsOf } from "../../helpers/page/panels.ts";
import { openSettings } from "../../helpers/page/settings-page.ts";
import { chooseInAccountMenu, sidebar } from "../../helpers/page/sidebar.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import { journey } from "../journey.ts";

journey(
  "a device goes on in its space when its user logs out, and until it is logged out itself",
  async ({ desktop, page: browser, expect }) => {
    const email = await desktop.storeAccount();
    const page = await desktop.start();
    // By then the device's own program has its token.
    const state = () =>
      page.evaluate(
        () => window.__TOVANE_RUNTIME__?.computer.currentDeviceComputer?.connection_state,
      );
    await expect.poll(state).toBe("online");
    await chooseInAccountMenu(page, "Log out");
    const dialog = (await panelsOf(page)).getByRole("dialog");
    await dialog.getByRole("button", { name: "Log out" }).click();
    await page.getByText("Enter computer mode").click();
    await sidebar(page).getByRole("button", { name: "Home" }).waitFor();

    await desktop.quit();
    // The restart gives a new page, so everything from here on is looked for in its sidebar and
    // not in the old one.
    const next = sidebar(await desktop.start());
    const spaceRow = next.getByRole("button", { name: "Home" });
    await spaceRow.getByRole("img", { name: "Online" }).waitFor();
    await next.getByRole("button", { name: "Setup", expanded: true }).waitFor();
    await next.getByText(/^App v\d/).waitFor();
    await next.getByRole("button", { name: "Activity", expanded: false }).click();
    await next.getByRole("button", { name: "Terminals" }).waitFor();

    await signIn(browser, { email });
    await openSettings(browser);
    // Found by its text, so the journey needn't know what the device is called.
    const device = browser.getByRole("group").filter({ hasText: "Device running" });
    await device.getByText("Online").waitFor();
    await spaceRow.click();
    await desktop.chooseFromMenu("Log out AI");
    const panels = await panelsOf(next.page());
    await panels.getByRole("button", { name: "Log out" }).click();
    await next.page().getByText("Computer disconnected").waitFor();
    // The browser isn't reloaded: the card has to go by itself.
    await device.waitFor({ state: "detached" });
  },
);
