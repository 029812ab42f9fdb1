/*
 * Drives the desktop program through turning on file tracking from the command palette, where the
 * first attempt gets a denied approval that was planted at the service. The journey waits for the
 * device's id, plants that one answer, then fails and repeats the request in the same dialog. It
 * ends when the palette no longer offers the command.
 */
import { ask } from "#platform/service/test-requests.ts";
import { journey } from "./journey.ts";

const long = { timeout: 120_000 };
const patiently = { timeout: 40_000 };

journey(
  "file tracking is turned on from the palette, and the question stays with the reason when that fails",
  long,
  async ({ desktop, expect }) => {
    await desktop.storeAccount();
    const page = await desktop.start();
    const deviceId = () =>
      page.evaluate(() => {
        const { computer } = window.__TOVANE_RUNTIME__ ?? {};
        // Without local control the id counts as empty, which keeps the poll below waiting.
        return (computer?.localControlAvailable && computer.deviceComputerId) || "";
      });
    await expect.poll(deviceId, patiently).not.toBe("");
    const computerId = await deviceId();
    const method = "checkpoints.enable";
    const refusal = { state: "failed", needsLocalApproval: false, failure: "approval-denied" };
    // Good for one request only, so the second press of "Turn on" is not refused again.
    const answer = { computerId, method, result: refusal, times: 1 };
    // Until the service knows the device, it has nobody to tell.
    const play = () =>
      ask(desktop.serviceUrl, "POST /dev/device-method", answer).then(
        () => true,
        () => false,
      );
    // A rejected request counts as false and is sent again; the first accepted one ends the poll.
    await expect.poll(play, patiently).toBe(true);

    const command = page.getByRole("option", { name: "Turn on file tracking" });
    await page.keyboard.press("Control+k");
    await page.keyboard.type("tracking");
    await command.click();
    const dialog = page.getByRole("dialog", { name: "Turn on file tracking?" });
    await dialog.getByRole("button", { name: "Turn on" }).click();
    await dialog.getByText("The approval was denied.").waitFor();
    await dialog.getByRole("button", { name: "Open Full Disk Access" }).waitFor();
    await dialog.getByRole("button", { name: "Turn on" }).click();
    await page.getByText("File tracking is on").waitFor();
    await dialog.waitFor({ state: "detached" });

    await page.keyboard.press("Control+k");
    await page.keyboard.type("tracking");
    await page.getByText('No results for "tracking"').waitFor();
    await command.waitFor({ state: "detached" });
  },
);
