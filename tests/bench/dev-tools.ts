/*
 * Counts how often a reply draws the closed developers' menu again, and compares how long the
 * prompt's dialog takes to open with a long and a short text. A route answers the page's requests
 * for the prompt and reads `length` at each one, so setting that variable chooses the size for the
 * next opening. The counter lives in the page, where a hook on drawn views raises it.
 */
import type { Page } from "playwright-core";
import { openMainThread, play, waitForSavedReply } from "../helpers/page/thread-pane.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";
import { countRenders } from "./meters/render-count.ts";

declare global {
  interface Window {
    drawnMenus: number;
  }
}

const section = `# Role

You help **users** with the tools of their team, and say what you have done.

<rules>
- Be kind
</rules>

`;
const rounds = 7;

/** What the developers' menu costs while it is closed, and what a long prompt does to its dialog. */
export async function measureDeveloperMenu(url: string): Promise<Figure[]> {
  const profile = await openProfile(url);
  try {
    const page = await profile.context.newPage();
    await page.addInitScript(countRenders);
    // `repeat` drops the fraction, so the text consists of whole sections: 5,000 gives 43 of 114
    // characters, 4,902 in all.
    let length = 0;
    await page.route("**/chat/system-prompt/*", (route) =>
      route.fulfill({ json: { systemPrompt: section.repeat(length / section.length) } }),
    );
    await openMainThread(page);

    // Opened and closed once before the counter is set, so that these draws are not counted.
    await openMenu(page);
    await page.keyboard.press("Escape");
    await page.evaluate(() => {
      window.drawnMenus = 0;
      window.onViewDrawn = ({ contentKey }) => {
        if (contentKey === "dev-build") window.drawnMenus++;
      };
    });
    await play(page, { text: "One word after the other, and then the last one." });
    await page.getByText("the last one.", { exact: false }).last().waitFor();
    // Draws that come with the saving of the reply count too.
    await waitForSavedReply(page);
    const drawnAgain = await page.evaluate(() => window.drawnMenus);

    // The least of seven times for each size, as other work can only lengthen one. Infinity lets
    // the first time replace it.
    let [short, long] = [Infinity, Infinity];
    for (let round = 0; round < rounds; round++) {
      length = 5000;
      short = Math.min(short, await openingMs(page));
      length = 200_000;
      long = Math.min(long, await openingMs(page));
    }
    return [
      { name: "Times that a reply draws the closed menu again", value: drawnAgain, limit: 0 },
      { name: "A prompt of 200,000 characters, to one of 5,000", value: long / short, limit: 1.5 },
    ];
  } finally {
    await profile.close();
  }
}

async function openMenu(page: Page) {
  await page.getByRole("button", { name: "Developers' menu" }).click();
  await page.locator("summary", { hasText: "Diagnostics" }).click();
}

/** From the press to the frame that shows the prompt's beginning. */
async function openingMs(page: Page): Promise<number> {
  await openMenu(page);
  // The clock runs inside the page, so the way between the test and the browser is not part of the
  // time.
  const ms = await page.getByRole("button", { name: "System prompt" }).evaluate(async (entry) => {
    const pressedAt = performance.now();
    (entry as HTMLElement).click();
    // Looks once per frame. These callbacks run before their frame is painted, so one more is
    // awaited after the heading is found.
    while (!document.querySelector("[role=dialog] h1")) await new Promise(requestAnimationFrame);
    await new Promise(requestAnimationFrame);
    return performance.now() - pressedAt;
  });
  await page.keyboard.press("Escape");
  // The next round waits for the same heading, and one left from this dialog would end its time at
  // once.
  await page.locator("[role=dialog] h1").first().waitFor({ state: "detached" });
  // A press right after the menu has closed counts as the one that closed it.
  await page.waitForTimeout(400);
  return ms;
}
