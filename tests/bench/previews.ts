/*
 * Writes 40 large files into the user's drive folder, has the page load and release a preview of
 * each in turn, and compares the page's memory before and after. Loading the preview code comes
 * first, so that its own size is not taken for held pictures.
 */
import { randomBytes } from "node:crypto";
import { writeFileSync } from "node:fs";
import { signIn } from "#platform/service/sync/testing.ts";
import { ask } from "#platform/service/test-requests.ts";
import { play } from "../helpers/page/thread-pane.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";

const pictures = 40;
/**
 * 40 times 3,500,000 bytes are the 140 MB in the figure's name.
 */
const pictureBytes = 3_500_000;

/** What is left of 140 MB of pictures after each was shown and has gone out of view. */
export async function measurePreviews(url: string): Promise<Figure[]> {
  const { spaceId } = await signIn(url, "viewer");
  const profile = await openProfile(url);
  try {
    const page = await profile.openAs("viewer");
    const { body } = await ask(url, "GET /dev/drive");
    const files = body.find((one: { spaceId: string }) => one.spaceId === spaceId);
    const addresses = Array.from({ length: pictures }, (_, number) => {
      // Random bytes hardly compress and differ from file to file, so no two previews can share
      // their content.
      writeFileSync(`${files.folder}/${number}.png`, randomBytes(pictureBytes));
      return `tovane://file/${files.containerId}/${number}.png`;
    });
    // A message with a file brings the code.
    writeFileSync(`${files.folder}/note.txt`, "A note");
    await play(page, { text: `![](tovane://file/${files.containerId}/note.txt)`, ms: 0 });
    await page.waitForFunction(() => window.__TOVANE_RUNTIME__?.preview.files);
    const devtools = await page.context().newCDPSession(page);
    const memory = async () => {
      // Collects garbage first, so that what is measured is still referenced and not merely
      // waiting to be freed.
      for (let pass = 0; pass < 3; pass++) await devtools.send("HeapProfiler.collectGarbage");
      // Long texts lie outside the heap of scripts.
      const { usedSize, backingStorageSize } = await devtools.send("Runtime.getHeapUsage");
      return usedSize + backingStorageSize;
    };

    const before = await memory();
    await page.evaluate(async (addresses) => {
      const preview = window.__TOVANE_RUNTIME__?.preview.files;
      for (const address of addresses) {
        const release = preview?.retainPreview(address);
        // Waits until the content is really there before letting it go. A release straight after
        // the request would measure previews that never loaded.
        while (!preview?.getPreview(address)?.html) await new Promise((go) => setTimeout(go, 10));
        release?.();
      }
    }, addresses);
    const held = ((await memory()) - before) / 1_000_000;
    return [
      { name: "Held of 140 MB of pictures out of view", value: held, limit: 50, unit: " MB" },
    ];
  } finally {
    await profile.close();
  }
}
