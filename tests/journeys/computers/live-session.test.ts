/*
 * Uses the remote screen of a cloud computer as a person would, with mouse, keyboard and
 * clipboard. The places to press are given in pixels of the remote screen, and press turns them
 * into places of the page at whatever size the viewer has. What the screen shows can't be read
 * from the page, so readScreen copies its text and pastes it into the message field. One journey
 * clicks, pastes and survives the death of the screen; the other sees that the picture moves.
 */
import { execFileSync } from "node:child_process";
import type { Page } from "playwright-core";
import { openSettings } from "../../helpers/page/settings-page.ts";
import {
  openMainThread,
  send,
  transcript,
  waitForSavedReply,
} from "../../helpers/page/thread-pane.ts";
import type { ServiceProcess } from "../../helpers/service-process.ts";
import { copyingJourney, journey } from "../journey.ts";

const screenSize = { width: 1280, height: 800 };
const textField = [640, 413] as const;
/** In the middle, and in each corner. */
const buttons = [
  [640, 466],
  [55, 19],
  [1225, 19],
  [55, 781],
  [1225, 781],
] as const;

function viewerOf(page: Page) {
  return page.getByRole("application", { name: "Screen" }).last();
}

/** Presses a place of the remote screen, which is drawn whole in the middle of its viewer. */
async function press(page: Page, [x, y]: readonly [number, number]) {
  const box = await viewerOf(page).boundingBox();
  if (!box) throw new Error("There is no screen.");
  // The smaller ratio keeps the whole screen visible, and the rest is split evenly on both sides.
  // In a viewer of 640 by 600 the scale is min(0.5, 0.75) = 0.5, so the picture is 400 high with
  // 100 above it, and the point (640, 466) is pressed at (320, 333) from the viewer's corner.
  const scale = Math.min(box.width / screenSize.width, box.height / screenSize.height);
  const left = box.x + (box.width - screenSize.width * scale) / 2;
  const top = box.y + (box.height - screenSize.height * scale) / 2;
  await page.mouse.click(left + x * scale, top + y * scale);
}

/** Copies all that stands on the remote screen, and pastes it here. */
async function readScreen(page: Page): Promise<string> {
  const message = page.getByRole("textbox", { name: "Message" });
  // Emptied first, or the text of an earlier reading would be returned along with the new one.
  await message.fill("");
  await press(page, [300, 300]);
  await page.keyboard.press("Control+a");
  await page.keyboard.press("Control+c");
  // The key press doesn't wait for the remote text to arrive in the clipboard here, so it gets a
  // moment.
  await page.waitForTimeout(300);
  await message.click();
  await page.keyboard.press("Control+v");
  return message.innerText();
}

async function createCloudComputer(page: Page) {
  await page.evaluate(async () => {
    const panel = await window.__TOVANE_RUNTIME__?.computerSettings.openPanel();
    await panel?.actions.lifecycle.confirmCreateComputer();
  });
}

function killScreen({ pid }: ServiceProcess) {
  const listed = execFileSync("ps", ["-o", "pid=,args=", "--ppid", String(pid)], {
    encoding: "utf8",
  });
  // Among the children of the service, the one started with this option is the screen. With none,
  // the number is NaN and process.kill throws.
  const [, screen] = /^ *(\d+) .*--remote-debugging-pipe/m.exec(listed) ?? [];
  process.kill(Number(screen), "SIGKILL");
}

journey(
  "the screen of a cloud computer is used in a tab, and comes back after its death",
  async ({ ownDesktop: desktop, ownService, expect }) => {
    await desktop.storeAccount();
    const page = await desktop.start();
    await page.getByRole("textbox", { name: "Message" }).waitFor();
    await createCloudComputer(page);
    await openSettings(page);
    const card = page.getByRole("group", { name: "Cloud computer", exact: true });
    await card.getByRole("button", { name: "Live sessions" }).click();
    await card.getByText("New session").click();
    await viewerOf(page).waitFor();

    // One viewer is wide and one is tall, so the empty bands lie first at the sides and then above
    // and below.
    for (const size of [
      { width: 1400, height: 500 },
      { width: 900, height: 900 },
    ]) {
      await page.setViewportSize(size);
      for (const button of buttons) await press(page, button);
    }
    await expect
      .poll(async () => (await readScreen(page)).match(/\d+ click/g))
      .toEqual(Array(5).fill("2 click"));

    const message = page.getByRole("textbox", { name: "Message" });
    await message.fill("brown fox");
    await message.press("Control+a");
    // Cutting puts the words in the clipboard on this side, from where they have to reach the
    // remote field.
    await message.press("Control+x");
    await press(page, textField);
    await page.keyboard.type("A quick ");
    await page.keyboard.press("Control+v");
    await page.keyboard.press("Tab");
    // Tab moves from the field to a button and Space presses it, which makes its third click.
    await page.keyboard.press("Space");
    await expect.poll(() => readScreen(page)).toMatch(/3 clicks\s+Last paste: brown fox/);

    killScreen(ownService);
    // An X server, where there is one for screens, can't say why it goes.
    await page.getByText(/^(The screen of this computer has ended\.|Connection lost)$/).waitFor();
    await page.getByRole("button", { name: "Retry" }).click();
    await viewerOf(page).waitFor();
    // A new screen starts its page afresh, so the earlier clicks are gone.
    await expect.poll(() => readScreen(page)).toContain("0 clicks");
  },
);

copyingJourney(
  "the agent's live session shows the moving screen in the thread",
  async ({ page, expect }) => {
    await openMainThread(page);
    await createCloudComputer(page);
    await send(page, "[mock:live-session]");
    await waitForSavedReply(page);
    await transcript(page).getByText("Live view", { exact: true }).click();
    await page.getByRole("button", { name: "Tap to interact" }).click();
    await viewerOf(page).waitFor();
    // A set keeps a repeated time only once, so two entries mean that the clock on the screen has
    // moved on.
    const times = new Set<string>();
    const countTimes = async () => {
      // Eight digits or colons in a row, such as 12:34:56. A reading without a time adds nothing,
      // and the poll goes on.
      const [time] = /[\d:]{8}/.exec(await readScreen(page)) ?? [];
      if (time) times.add(time);
      return times.size;
    };
    await expect.poll(countTimes).toBeGreaterThan(1);
  },
);
