/*
 * Shows files of the drive as cards in a message, then stops the service and checks that they
 * recover without a click. The files are written straight into the folder of the space, and the
 * message refers to them by container and name. The order matters: the cards must be out of the
 * document before the service stops, so that scrolling back has to load them anew.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { ask } from "#platform/service/test-requests.ts";
import { startService } from "../service-process.ts";
import { journey } from "./journey.ts";
import { drawnPicture } from "./pictures.ts";
import { signIn } from "./sign-in.ts";
import { emptyThread, patiently, play, send, transcript } from "./thread-pane.ts";

journey(
  "files of the drive show in messages, and by themselves once a stopped service is back",
  async ({ page, expect, ownService }) => {
    const { url, data } = ownService;
    const { spaceId } = await signIn(page, { url });
    await emptyThread(page).waitFor();
    const { body: drive } = await ask(url, "GET /dev/drive");
    const files = drive.find((one: { spaceId: string }) => one.spaceId === spaceId);
    const clip = await fetch(`${url}/samples/clip.webm`);
    mkdirSync(`${files.folder}/docs`);
    // The readme holds the same picture twice, once as Markdown and once in a code block, where it
    // must stay text.
    for (const [name, content] of Object.entries({
      "docs/logo.png": (await drawnPicture(page, "logo.png", 120, 60)).buffer,
      "docs/readme.md": "![Logo](logo.png)\n\n```\n![Logo](logo.png)\n```",
      "clip.webm": new Uint8Array(await clip.arrayBuffer()),
      "notes.txt": "Nothing but text",
      "page.html": "<h1>A page</h1>",
    })) {
      writeFileSync(`${files.folder}/${name}`, content);
    }
    const cards = (...names: string[]) =>
      names.map((name) => `![](tovane://file/${files.containerId}/${name})`).join("\n\n");

    await play(page, {
      text: cards("page.html", "docs/readme.md", "notes.txt", "clip.webm"),
      ms: 0,
    });
    const heading = page.getByTitle("Preview: page.html").contentFrame().getByText("A page");
    await heading.waitFor(patiently);
    // Both widths are 0 until the medium has loaded, so a positive one shows that it did, not just
    // that the element exists.
    const widthOf = (element: HTMLElement) =>
      element instanceof HTMLVideoElement
        ? element.videoWidth
        : Reflect.get(element, "naturalWidth");
    // The width of 120 is that of the drawn logo, found although the readme names it relative to
    // its own folder.
    await expect.poll(() => page.getByRole("img", { name: "Logo" }).evaluate(widthOf)).toBe(120);
    await expect.poll(() => page.locator("video").evaluate(widthOf)).toBeGreaterThan(0);
    await page.getByText("![Logo](logo.png)").waitFor();
    await page.getByText("Nothing but text").waitFor();

    await send(page, "[mock:history,9]");
    await heading.waitFor({ state: "detached", ...patiently });
    await ownService.stop();
    await transcript(page).press("Home");
    await page.getByText("Connection failed").first().waitFor();
    // Takes the same data and port, so that the open page finds its files at the addresses it
    // already has.
    const service = await startService({ data, port: Number(new URL(url).port) });
    // Nothing is clicked: the page has to try again by itself, which gets up to 40 seconds.
    await heading.waitFor({ timeout: 40_000 });
    await service.stop();
  },
);
