/*
 * Turns on file tracking in the desktop program while the service plays the device's answers. Each
 * call of play plants one answer for one method: tracking is off, the first attempt is denied, the
 * second succeeds. The answers need the id of a device that is online, so the journey waits for
 * that first, and each has to be planted before the step that uses it up.
 */
import { ask } from "#platform/service/test-requests.ts";
import { panelsOf } from "../../helpers/page/panels.ts";
import { journey } from "../journey.ts";

journey(
  "file tracking is turned on from the palette, and the question stays with the reason when that fails",
  async ({ desktop, expect }) => {
    await desktop.storeAccount();
    const page = await desktop.start();
    // Once the device's own program is at the service, it can be told what to answer.
    const onlineId = () =>
      page.evaluate(() => {
        const { computerSettings } = window.__TOVANE_RUNTIME__ ?? {};
        const online = computerSettings?.computers.find((row) => row.connection_state === "online");
        return online?.id ?? "";
      });
    await expect.poll(onlineId).not.toBe("");
    const computerId = await onlineId();
    const play = (method: string, state: string, failure?: string) => {
      // A call without a failure leaves it undefined, so a success carries no reason.
      const result = { state, needsLocalApproval: false, failure };
      const answer = { computerId, method: `checkpoints.${method}`, result, times: 1 };
      return ask(desktop.serviceUrl, "POST /dev/device-method", answer);
    };
    // Planted before the palette is first searched, so that tracking counts as off by then.
    await play("status", "disabled");
    await play("enable", "failed", "approval-denied");

    const panels = await panelsOf(page);
    const command = panels.getByRole("option", { name: "Turn on file tracking" });
    const search = async () => {
      await page.keyboard.press("Control+k");
      // Waits for a field that has the focus, so nothing is typed before the palette is open.
      await panels.locator("input:focus").fill("tracking");
    };
    await search();
    await command.click();
    const dialog = panels.getByRole("dialog", { name: "Turn on file tracking?" });
    await dialog.getByRole("button", { name: "Turn on" }).click();
    await dialog.getByText("The approval was denied.").waitFor();
    await dialog.getByRole("button", { name: "Open Full Disk Access" }).waitFor();
    // Planted only after the refusal is on display, so two answers to the same method never wait
    // together.
    await play("enable", "enabled");
    await dialog.getByRole("button", { name: "Turn on" }).click();
    await panels.getByText("File tracking is on").waitFor();
    await dialog.waitFor({ state: "detached" });

    await search();
    await panels.getByText('No results for "tracking"').waitFor();
    await command.waitFor({ state: "detached" });
  },
);
