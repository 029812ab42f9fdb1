/*
 * Signs one user in to two browser profiles and measures what a preference costs in each. The
 * first page changes the theme while renders and frames are counted, then switches between two
 * languages that are already loaded. The second browser signs in with the same email only after
 * that, and is timed on how soon it follows a new theme. The steps build on each other, since each
 * starts from the theme and language that the one before left.
 */
import type { Page } from "playwright-core";
import { waitForUploads } from "../helpers/page/local-database.ts";
import { chooseLanguage, openSettings, settings } from "../helpers/page/settings-page.ts";
import { signIn } from "../helpers/page/sign-in.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";
import { median } from "./meters/median.ts";
import { countRenders, rendersOf, waitForLateViews } from "./meters/render-count.ts";

const rounds = 10;

/** What a change of theme or language costs a signed-in user, here and on another device. */
export async function measurePreferences(url: string): Promise<Figure[]> {
  const [profile, otherProfile] = await Promise.all([openProfile(url), openProfile(url)]);
  try {
    const page = await profile.context.newPage();
    // Has to be added before the page loads, so that counting is in place when the app's code
    // starts.
    await page.addInitScript(countRenders);
    const { email } = await signIn(page);
    // These waits let the start finish, or its late renders would be counted as the theme's.
    await page.locator("#boot-overlay").waitFor({ state: "detached" });
    await page.waitForFunction(() => !window.__TOVANE_RUNTIME__?.modelPreferences.loading);
    await waitForLateViews(page);

    let frames = 0;
    // The upload belongs to the measured action, so renders that come from storing the preference
    // count as well.
    const renders = await rendersOf(page, async () => {
      frames = await page.evaluate(framesToNewColours);
      await waitForUploads(page);
    });

    await openSettings(page);
    // Loads German before the timing and leaves the page in it, so round 0 can change to English
    // and round 1 back.
    await chooseLanguage(page, "Deutsch");
    await settings(page, "Einstellungen").waitFor();
    const changes = [];
    for (let round = 0; round < rounds; round++) {
      changes.push(await page.evaluate(changeLanguage, round % 2 ? "de" : "en"));
    }

    const otherPage = await otherProfile.context.newPage();
    await signIn(otherPage, { email });
    return [
      { name: "Views of the shell drawn again for a new theme", value: renders, limit: 0 },
      { name: "Frames until the new colours", value: frames, limit: 1 },
      {
        name: "A change to a loaded language",
        value: median(changes.map(({ ms }) => ms)),
        limit: 100,
        unit: " ms",
      },
      {
        name: "Remounts for it",
        value: Math.max(...changes.map(({ remounts }) => remounts)),
        limit: 1,
      },
      {
        name: "Until a second browser has the new theme",
        value: await followMs(page, otherPage),
        limit: 2000,
        unit: " ms",
      },
    ];
  } finally {
    await Promise.all([profile.close(), otherProfile.close()]);
  }
}

/** Runs in the page. */
async function framesToNewColours(): Promise<number> {
  const colour = () => getComputedStyle(document.documentElement).backgroundColor;
  const before = colour();
  window.__TOVANE_RUNTIME__?.theme.switchMode();
  // Returns 1 when the first frame already has the new colour. There is no upper bound, so the
  // switch has to change the background.
  for (let frames = 1; ; frames++) {
    await new Promise(requestAnimationFrame);
    if (colour() !== before) return frames;
  }
}

/** Runs in the page. Remounts count until the written row has been back for a while. */
async function changeLanguage(code: string) {
  const title = code === "de" ? "Einstellungen" : "Settings";
  let remounts = 0;
  const observer = new MutationObserver((records) => {
    // Only records that add nodes count, so taking the old frame out and putting a new one in is
    // not counted twice when it comes as two records.
    remounts += records.filter(({ addedNodes }) => addedNodes.length > 0).length;
  });
  const frame = document.querySelector("[data-window-fullscreen]");
  // Without subtree, only direct children of the parent are watched, and changes inside the frame
  // do not count.
  observer.observe(frame?.parentNode as Node, { childList: true });

  const startedAt = performance.now();
  window.__TOVANE_RUNTIME__?.locale.setLocale(code);
  do await new Promise(requestAnimationFrame);
  while (!document.querySelector(`nav[aria-label="${title}"]`));
  // A task after the frame's callbacks runs when that frame is painted.
  await new Promise((resolve) => setTimeout(resolve));
  // Taken before the pause below, which is there for late remounts and not part of the time.
  const ms = performance.now() - startedAt;

  await new Promise((resolve) => setTimeout(resolve, 300));
  observer.disconnect();
  return { ms, remounts };
}

async function followMs(page: Page, otherPage: Page): Promise<number> {
  const follows = (mode: string) => otherPage.locator(`html[data-theme="${mode}"]`).waitFor();
  // The second browser has to show the light theme first, otherwise it might be dark before the
  // clock starts.
  await follows("light");
  const startedAt = performance.now();
  await page.evaluate(() => window.__TOVANE_RUNTIME__?.theme.setMode("dark"));
  await follows("dark");
  return performance.now() - startedAt;
}
