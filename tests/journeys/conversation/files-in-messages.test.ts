/*
 * Puts files straight into the folder of a drive, has a reply show them as cards, and checks what
 * the cards do when a file changes or the service goes away. The journey needs a service of its
 * own because it stops and restarts it. A card is a Markdown image whose address names the drive's
 * container and a path within it.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { ask } from "#platform/service/test-requests.ts";
import { drawnPicture } from "../../helpers/page/pictures.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import { tabNamed } from "../../helpers/page/tab-strip.ts";
import { emptyThread, play, send, transcript } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

journey(
  "files of the drive show in messages, and by themselves once a stopped service is back",
  async ({ page, expect, ownService }) => {
    const { url } = ownService;
    const { spaceId } = await signIn(page, { url });
    await emptyThread(page).waitFor();
    const { body: drive } = await ask(url, "GET /dev/drive");
    const files = drive.find((one: { spaceId: string }) => one.spaceId === spaceId);
    const clip = await fetch(`${url}/samples/clip.webm`);
    mkdirSync(`${files.folder}/docs`);
    // The readme names its neighbours by relative paths, logo.png beside it and more.txt one
    // folder up. The same image within the code fence has to remain text.
    for (const [name, content] of Object.entries({
      "docs/logo.png": (await drawnPicture(page, "logo.png", 120, 60)).buffer,
      "docs/readme.md": "![Logo](logo.png) [More](../more.txt)\n\n```\n![Logo](logo.png)\n```",
      "clip.webm": new Uint8Array(await clip.arrayBuffer()),
      "notes.txt": "Nothing but text",
      "more.txt": "",
      "page.html": "<h1>A page</h1>",
    })) {
      writeFileSync(`${files.folder}/${name}`, content);
    }
    const cards = (...names: string[]) =>
      names.map((name) => `![](tovane://file/${files.containerId}/${name})`).join("\n\n");

    await play(page, {
      text: cards("page.html", "docs/readme.md", "docs/logo.png", "clip.webm", "notes.txt"),
      ms: 0,
    });
    const card = page.getByTitle("Preview: page.html").contentFrame();
    // The page's content sits in a frame within the card's frame, so both have to be entered.
    const heading = card.locator("iframe").contentFrame().getByText("A page");
    await heading.waitFor();
    // These widths are 0 until a picture or video has loaded, so they prove more than the elements
    // being there. The logo counts twice, once in the readme and once as a card.
    const widths = () =>
      page
        .locator("img[alt*=logo i], video")
        .evaluateAll((shown) =>
          shown.map((one) =>
            Reflect.get(one, one.tagName === "IMG" ? "naturalWidth" : "videoWidth"),
          ),
        );
    await expect.poll(widths).toEqual([120, 120, 320]);
    await page.getByText("![Logo](logo.png)").waitFor();
    await page.getByText("Nothing but text").waitFor();
    await page.getByRole("link", { name: "More", exact: true }).click();
    await tabNamed(page, "more.txt").waitFor();

    const input = { action: "write", path: "notes.txt", content: "A better text" };
    await play(page, { tool: "fs", input, ms: 0 }, { text: cards("notes.txt"), ms: 0 });
    // Two cards now show notes.txt, one in the earlier reply and one in the new one, and both must
    // have the new text.
    await expect.poll(() => page.getByText("A better text", { exact: true }).count()).toBe(2);

    // Further turns push the first cards out of what is drawn. Going back to them while the
    // service is stopped makes them load anew, and fail.
    await send(page, "[mock:history,9]");
    await heading.waitFor({ state: "detached" });
    await ownService.stop();
    await transcript(page).press("Home");
    await page.getByText("Connection failed").first().waitFor();
    await ownService.restart();
    await heading.waitFor();
  },
);
