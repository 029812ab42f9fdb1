/*
 * Runs the update check from the palette in a browser and again in the desktop program, with one
 * account signed in to both. A shared helper drives the palette and hands back the section it
 * leads to, where the journey finds a version without a button in the browser, and a button that
 * checks again in the program.
 */
import type { Page } from "playwright-core";
import { panelsOf } from "../../helpers/page/panels.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import { journey } from "../journey.ts";

/** The section to which the palette leads. */
async function checkForUpdates(page: Page) {
  const panels = await panelsOf(page);
  await page.keyboard.press("Control+k");
  await panels.locator("input:focus").fill("check for upd");
  // The click waits until this option is the selected one, so the filter has done its work by
  // then.
  await panels.getByRole("option", { name: "Check for updates", selected: true }).click();
  const section = page.getByRole("region", { name: "Updates" });
  await section.getByRole("status").getByText("App is up to date").waitFor();
  return section;
}

journey(
  "the palette leads to the version, which only the desktop program can renew",
  async ({ desktop, page, expect }) => {
    const email = await desktop.storeAccount();
    const program = await desktop.start();
    await signIn(page, { email });
    const inBrowser = await checkForUpdates(page);
    await inBrowser.getByText(/^\d+\.\d+\.\d+/).waitFor();
    // A count doesn't wait for anything. The version has to be seen first, or zero could come from
    // a section that is still empty.
    expect(await inBrowser.getByRole("button").count()).toBe(0);

    const inProgram = await checkForUpdates(program);
    await inProgram.getByRole("button", { name: "Check for updates" }).click();
    await inProgram.getByText("App is up to date").waitFor();
  },
);
