import type { WebContents } from "#platform/desktop/contract.ts";
import { tellFirstLetters, writeFirstLetters } from "./beside/first-letters.ts";
import { scriptOf } from "./beside/script-of.ts";
import type { PageWord } from "./beside/watch-page.ts";

/** Who has typed for so long ago does not wait for a page. */
const longestWaitMs = 10_000;

/**
 * Many sites open an empty window and name its address a moment later. What is typed until then is for the page that comes:
 * the site that has opened the window could read it there anyway. A page of a site that it has not named gets nothing, nor
 * does one to which the user goes.
 */
export function keepFirstLetters(page: WebContents) {
  let letters = "";
  let typedAt = 0;
  let namedOrigin = "";
  const originOf = (url: string) => URL.parse(url)?.origin ?? "";
  const stops = [
    page.on("told", (text) => {
      const word: PageWord = JSON.parse(text);
      if (word.type !== "first-letters") return;
      letters = word.text;
      typedAt = Date.now();
    }),
    page.on("will-frame-navigate", ({ url, isMainFrame }) => {
      if (isMainFrame) namedOrigin = originOf(url);
    }),
    page.on("did-navigate", (url) => {
      for (const stop of stops) stop();
      const isNamed = /^http/.test(url) && originOf(url) === namedOrigin;
      if (letters && isNamed && Date.now() - typedAt < longestWaitMs) {
        run(page, scriptOf(writeFirstLetters, letters, namedOrigin));
      }
    }),
  ];
  // Before the page gets the keyboard.
  page.setOpeningScript(scriptOf(tellFirstLetters));
}

async function run(page: WebContents, script: string) {
  const [frame] = await page.frames().catch(() => []);
  // It may have gone on already.
  await frame?.executeJavaScript(script).catch(() => {});
}
