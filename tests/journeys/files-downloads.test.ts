/*
 * Opens four sample files from links in a reply, downloads each by its menu, and compares it with
 * the file that the service keeps. The folder of the originals is asked from the service, while
 * the downloads go to a temporary folder that is removed when the test ends.
 */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { ask } from "#platform/service/test-requests.ts";
import { journey } from "./journey.ts";
import { button, openMainThread, send } from "./thread-pane.ts";

journey(
  "a file that can't be shown or edited can be downloaded as it is",
  async ({ page, expect, onTestFinished }) => {
    const downloads = mkdtempSync(join(tmpdir(), "downloads-"));
    onTestFinished(() => rmSync(downloads, { recursive: true }));
    await openMainThread(page);
    await send(page, "[mock:files,35]");
    await page.getByRole("link", { name: "large.log" }).waitFor();
    const origin = new URL(page.url()).origin;
    const spaceId = await page.evaluate(() => window.__TOVANE_RUNTIME__?.space.currentSpaceId);
    const { body } = await ask(origin, "GET /dev/drive");
    // A space can have several storages, so the name is needed besides the space.
    const { folder } = body.find(
      (one: { spaceId: string; name: string }) => one.spaceId === spaceId && one.name === "Samples",
    );

    // Each file is paired with a text that shows it has been opened. The pattern for "program"
    // takes the whole text only, where a plain string would match any longer text with that word.
    const notices = [
      ["latin1.txt", "Grüße aus Köln"],
      ["program", /^program$/],
      ["broken.mp4", "This format can't be previewed here"],
      ["large.log", "File too large to display in editor"],
    ] as const;
    for (const [name, notice] of notices) {
      await page.getByRole("link", { name }).click();
      await page.getByRole("tab", { name, selected: true }).waitFor();
      await page.getByText(notice).last().waitFor();
      await button(page, "File actions").click();
      const started = page.waitForEvent("download");
      await page.getByRole("menuitem", { name: "Download" }).click();
      const download = await started;
      const place = join(downloads, download.suggestedFilename());
      await download.saveAs(place);
      // Bytes are compared, not text: a file that was decoded and encoded anew could read the same
      // and still differ. saveAs has waited for the download to finish.
      expect(readFileSync(place).equals(readFileSync(join(folder, name)))).toBe(true);
    }
  },
);
