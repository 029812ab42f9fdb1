/*
 * Sends files of many kinds through the message box and checks what becomes of them: how pictures
 * are converted, which drops are refused, what works offline, and how files open. Chips stand for
 * the files before sending, and a test waits until they are ready before it relies on them. The
 * first journey goes furthest, reading the stored bytes back from the service and decoding them.
 * Files are made on the spot, apart from two samples kept with the helpers.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import jpeg from "jpeg-js";
import { PNG } from "pngjs";
import tiff, { type IFD } from "utif2";
import type { ChatFileRef } from "#shared/types/chat.ts";
import {
  attachFiles,
  chips,
  drawnPicture,
  dropFiles,
  readyChips,
} from "../../helpers/page/pictures.ts";
import { apiTokenOf } from "../../helpers/page/sign-in.ts";
import { tabNamed } from "../../helpers/page/tab-strip.ts";
import { openMainThread, send, transcript } from "../../helpers/page/thread-pane.ts";
import { journey, threadJourney } from "../journey.ts";

threadJourney(
  "pictures arrive scaled, and as what they say they are",
  async ({ page, account, expect }) => {
    const { url, spaceId } = account;
    const fetchedDecoders: string[] = [];
    // Notes each request for a decoder from here on. What the page had loaded earlier is covered
    // by the performance entries read below, so the two together show that decoders come only when
    // needed.
    page.on("request", (request) =>
      fetchedDecoders.push(...(request.url().match(/heic-to|UTIF/) ?? [])),
    );
    const atStart = await page.evaluate(() =>
      JSON.stringify(performance.getEntriesByType("resource")),
    );
    expect(atStart).not.toMatch(/heic-to|UTIF|picture-worker/);

    const heic = readFileSync(new URL("../../helpers/files/photo.heic", import.meta.url));
    // Six white pixels, 3 wide and 2 high, at four bytes each. The extra tags set the resolution:
    // 282 is across and 283 is down, each given as a fraction.
    const scanned = (dots: object) =>
      Buffer.from(tiff.encodeImage(new Uint8Array(6 * 4).fill(255), 3, 2, dots as IFD));
    const fax = readFileSync(new URL("../../helpers/files/fax.tif", import.meta.url));
    await attachFiles(page, [
      await drawnPicture(page, "large.jpeg", 4000, 3000),
      await drawnPicture(page, "solid.webp", 30, 20),
      await drawnPicture(page, "clear.webp", 30, 20, { isClear: true }),
      { name: "photo.heic", mimeType: "image/heic", buffer: heic },
      { name: "scan.tif", mimeType: "image/tiff", buffer: scanned({}) },
      {
        name: "flat.tif",
        mimeType: "image/tiff",
        buffer: scanned({ t282: [[204, 1]], t283: [[98, 1]] }),
      },
      { name: "fax.tif", mimeType: "image/tiff", buffer: fax },
      { name: "damaged.png", mimeType: "image/png", buffer: Buffer.from("no picture") },
    ]);
    // All eight count as ready, the damaged one too; it only shows a placeholder, and is removed
    // before the message is sent.
    await expect.poll(() => readyChips(page).count()).toBe(8);
    expect(new Set(fetchedDecoders)).toEqual(new Set(["heic-to", "UTIF"]));
    await chips(page).getByRole("img", { name: "Failed to load image" }).hover();
    await page.getByRole("tooltip", { name: "Failed to load image" }).waitFor();
    await page.getByLabel("Remove damaged.png").click();

    // Listening starts before the message is sent, so the request can't slip by.
    const posted = page.waitForRequest("**/chat/stream");
    await send(page, "look [mock:text-only,50]");
    const { files }: { files: ChatFileRef[] } = (await posted).postDataJSON();
    const token = await apiTokenOf(account);
    const stored = files.map(async ({ fileName, mimeType, path }) => {
      const answer = await fetch(
        `${url}/spaces/${spaceId}/thread-files/content?path=${encodeURIComponent(path)}`,
        { headers: { Authorization: `Bearer ${token}` } },
      );
      const bytes = Buffer.from(await answer.arrayBuffer());
      // The fax must be stored byte for byte as it was attached, so it is compared and not
      // decoded.
      if (mimeType === "image/tiff") return `${fileName} ${bytes.equals(fax) ? "as it was" : ""}`;
      const picture = mimeType === "image/png" ? PNG.sync.read(bytes) : jpeg.decode(bytes);
      return `${fileName} ${mimeType} ${picture.width}×${picture.height}`;
    });
    // The large picture shrinks by one factor: 4000×3000 times 0.392 is 1568×1176. An opaque WebP
    // becomes a JPEG, a clear one a PNG, which can keep transparency. For "flat.tif" the dots
    // aren't square: 2 rows × 204 / 98 is about 4.16, so it is stored 4 high. The list is in the
    // order in which the files were attached.
    expect(await Promise.all(stored)).toEqual([
      "large.jpeg image/jpeg 1568×1176",
      "solid.jpg image/jpeg 30×20",
      "clear.png image/png 30×20",
      "photo.png image/png 96×64",
      "scan.png image/png 3×2",
      "flat.png image/png 3×4",
      "fax.tif as it was",
    ]);
  },
);

journey(
  "a drop attaches files up to the limit, and no folder",
  async ({ page, expect, onTestFinished }) => {
    const folder = mkdtempSync(join(tmpdir(), "dropped-"));
    // Registered right after the folder is made, so it is removed even if a later step fails.
    onTestFinished(() => rmSync(folder, { recursive: true }));
    mkdirSync(join(folder, "old"));
    writeFileSync(join(folder, "report.pdf"), "%PDF-1.4");
    await openMainThread(page);
    const dropBesideComposer = (...names: string[]) =>
      dropFiles(
        page,
        names.map((name) => join(folder, name)),
      );

    await dropBesideComposer("old", "report.pdf");
    await page.getByText("Folders can't be attached.").waitFor();
    // The folder is refused on its own; the file dropped along with it is still attached.
    expect(await chips(page).allInnerTexts()).toEqual([expect.stringContaining("report.pdf")]);

    // One file is there already, so nine more make ten, the limit. The same file counts each time
    // it is dropped. One more brings the message, and the count stays at ten.
    await dropBesideComposer(...Array(9).fill("report.pdf"));
    await dropBesideComposer("report.pdf");
    await page.getByText("Maximum 10 files allowed per message").waitFor();
    await expect.poll(() => readyChips(page).count()).toBe(10);
  },
);

journey(
  "a picture attached offline is sent, and opens from its message",
  async ({ page, context }) => {
    await openMainThread(page);
    const picture = await drawnPicture(page, "shot.webp", 30, 20);
    // Without the worker and without a network the picture must still be converted, which the new
    // name "shot.jpg" for "shot.webp" tells.
    await page.route("**/picture-worker*", (route) => route.abort());
    await context.setOffline(true);
    await attachFiles(page, [picture]);
    await chips(page).getByRole("img", { name: "shot.jpg" }).waitFor();
    // The network is back before sending: only the attaching has to work offline.
    await context.setOffline(false);
    await send(page, "look");
    await transcript(page).getByText("I got your message with shot.jpg").waitFor();

    // After the reload the picture can't come from the message box any more, only from the sent
    // message.
    await page.reload();
    await transcript(page).getByRole("img", { name: "shot.jpg" }).click();
    await page.getByRole("dialog").getByRole("img", { name: "shot.jpg" }).waitFor();
  },
);

journey(
  "a click shows each file over the thread, before and after it is sent",
  async ({ page, context, expect }) => {
    const shown = (name: string) => page.getByRole("dialog", { name, exact: true });
    const open = (name: string) =>
      page.getByRole("list", { name: "Attachments" }).getByText(name, { exact: true }).click();
    const close = async (name: string) => {
      await page.keyboard.press("Escape");
      await shown(name).waitFor({ state: "detached" });
    };
    // Run once on the chips and once on the sent message, so both must open files in the same way.
    // "run.py" is left out on purpose, as its first opening comes later, offline.
    const expectEachToShow = async () => {
      await open("plan.md");
      await shown("plan.md").getByRole("heading", { name: "Plan", exact: true }).waitFor();
      await close("plan.md");
      await open("all.zip");
      await shown("all.zip").getByText("Preview not supported").waitFor();
      await close("all.zip");
    };
    // Every file gets the same general type, so only its name can tell that "plan.md" is to be
    // shown as formatted text.
    const file = (name: string, text: string) => ({
      name,
      mimeType: "application/octet-stream",
      buffer: Buffer.from(text),
    });
    await openMainThread(page);
    await attachFiles(page, [
      file("plan.md", "# Plan"),
      file("all.zip", "PK"),
      file("run.py", "def run(): pass"),
    ]);
    // Until then a click shows nothing.
    await expect.poll(() => readyChips(page).count()).toBe(3);
    await expectEachToShow();
    await send(page, "look");
    await transcript(page).getByText("I got your message").waitFor();
    await expectEachToShow();

    await context.setOffline(true);
    // This file hasn't been opened before, so its content has to be fetched, and that fails
    // without a network.
    await open("run.py");
    await shown("run.py").getByText("Connection failed").waitFor();
    await close("run.py");
    await context.setOffline(false);
    // A failed opening must not stick: the same file loads once the network is back.
    await open("run.py");
    await shown("run.py").getByText("def").waitFor();
    await shown("run.py").getByRole("button", { name: "Open in file tab" }).click();
    await tabNamed(page, "run.py").waitFor();
  },
);
