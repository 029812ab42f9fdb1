/*
 * Has the program take itself for one on a Mac, goes through the settings to the permissions of
 * the current user's computer, and waits until screen recording is shown as granted.
 */
import { panelsOf } from "../../helpers/page/panels.ts";
import { openSettings } from "../../helpers/page/settings-page.ts";
import { journey } from "../journey.ts";

journey(
  "on a Mac the settings lead to what the agent may do with the desktop",
  async ({ desktop }) => {
    await desktop.storeAccount();
    const page = await desktop.start();
    // Holds for this document only, so a reload would undo it, and it has to come before the
    // settings open.
    await page.evaluate(() => {
      Object.defineProperty(Navigator.prototype, "platform", { value: "MacIntel" });
    });
    await openSettings(page);
    await page.getByRole("button", { name: "Users" }).click();
    await page.getByRole("button", { name: "You (current)" }).click();
    await desktop.chooseFromMenu("Manage permissions");
    const recording = (await panelsOf(page))
      .getByRole("dialog")
      .getByRole("group", { name: "Screen recording" });
    // This machine grants both, which the service hears a moment later.
    await recording.getByRole("img", { name: "Permission granted", exact: true }).waitFor();
  },
);
