/*
 * Opens the support messenger, moves the focus back to the page and then leaves everything alone,
 * while a trace records the drawn frames and a listener counts incoming messages. Both figures
 * have a limit of zero, so motion that has nothing to do with an idle messenger is ruled out
 * first.
 */
import type { Browser } from "playwright-core";
import { messenger } from "../helpers/page/messenger.ts";
import { accountButton, chooseInAccountMenu } from "../helpers/page/sidebar.ts";
import { signIn } from "../helpers/page/sign-in.ts";
import type { Figure } from "./bench.ts";

declare global {
  interface Window {
    benchMessages: number;
  }
}

const watchedMs = 5000;

/** What an open messenger costs the page while nothing happens in it. */
export async function measureSupport(browser: Browser, url: string): Promise<Figure[]> {
  // The faces of the agents would blink.
  const context = await browser.newContext({
    baseURL: url,
    locale: "en-US",
    reducedMotion: "reduce",
  });
  const page = await context.newPage();
  await page.addInitScript(() => {
    window.benchMessages = 0;
    // Installed before the page loads, so it also hears the messages sent while the messenger
    // opens.
    addEventListener("message", () => window.benchMessages++);
  });
  await signIn(page);
  await chooseInAccountMenu(page, "Support");
  await messenger(page).getByText("How can we help?").waitFor();
  // The caret in its field would blink.
  await messenger(page).locator(":focus").waitFor();
  await accountButton(page).focus();
  const sentToOpen = await page.evaluate(() => window.benchMessages);
  // If the listener had heard nothing by now, a later zero would prove nothing.
  if (sentToOpen === 0) throw new Error("The messenger does not say where it shows");
  await page.waitForTimeout(2000);

  // Only the difference to this count is reported, so messages from the opening do not matter.
  const before = await page.evaluate(() => window.benchMessages);
  await browser.startTracing(page, { categories: ["disabled-by-default-devtools.timeline.frame"] });
  await page.waitForTimeout(watchedMs);
  const { traceEvents } = JSON.parse(String(await browser.stopTracing()));
  const messages = (await page.evaluate(() => window.benchMessages)) - before;
  await context.close();
  const frames = traceEvents.filter(({ name }: { name: string }) => name === "DrawFrame").length;
  return [
    { name: "Frames in 5 s beside an idle messenger", value: frames, limit: 0 },
    { name: "Messages that the page gets from it", value: messages, limit: 0 },
  ];
}
