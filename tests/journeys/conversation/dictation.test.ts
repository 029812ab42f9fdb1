import type { Page, Route } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import { switchSpace } from "../../helpers/page/sidebar.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import { button, messageBox, textIn } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

declare global {
  interface Window {
    microphones: MediaStream[];
    /** The browser gives no microphone before it settles. */
    microphoneGate?: Promise<void>;
    openMicrophoneGate(): void;
  }
}

/** Runs in the page. */
function watchMicrophones() {
  const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
  window.microphones = [];
  navigator.mediaDevices.getUserMedia = async (wish) => {
    await window.microphoneGate;
    const stream = await open(wish);
    window.microphones.push(stream);
    return stream;
  };
}

const openMicrophones = (page: Page) =>
  page.evaluate(() => window.microphones.map(({ active }) => active));

/** By the keys: the toast of a failure may lie above the button. */
async function dictate(page: Page) {
  await button(page, "Voice input").press("Enter");
  await page.waitForFunction(() => window.__TOVANE_RUNTIME__?.audio.levels.some(Boolean));
  await button(page, "Send").waitFor({ state: "detached" });
  // The recorder has nothing to give before its first packet is full.
  await page.waitForTimeout(200);
  await button(page, "Stop recording").press("Enter");
}

journey(
  "dictated text joins the draft; a failure leaves it as it was and frees the microphone",
  async ({ page, ownService, expect }) => {
    const { url } = ownService;
    await signIn(page, { url });
    await page.evaluate(watchMicrophones);
    await messageBox(page).fill("Note:");

    await page.evaluate(() => {
      window.microphoneGate = new Promise((go) => {
        window.openMicrophoneGate = go;
      });
    });
    await button(page, "Voice input").click();
    await button(page, "Stop recording").click();
    await page.evaluate(() => window.openMicrophoneGate());
    await expect.poll(() => openMicrophones(page)).toEqual([false]);

    // Had that been sent, this would be the second.
    await dictate(page);
    await messageBox(page).getByText("Note: dictation 1", { exact: true }).waitFor();

    await ask(url, "POST /dev/faults", { method: "POST", path: "/transcribe", status: 500 });
    await dictate(page);
    await page.getByText("Transcription failed").waitFor();
    await ownService.stop();
    await dictate(page);
    await page.getByText("Couldn't reach the server").waitFor();
    expect(await textIn(messageBox(page))).toBe("Note: dictation 1");
    expect(await openMicrophones(page)).toEqual([false, false, false, false]);
  },
);

journey("a text that comes after a change of space is in the draft", async ({ page, expect }) => {
  const held = new Promise<Route>((resolve) => page.route("**/transcribe", resolve));
  await signIn(page, { spaces: ["Alpha", "Beta"] });
  await messageBox(page).fill("Note:");
  await dictate(page);
  await switchSpace(page, "Beta");
  await expect.poll(() => textIn(messageBox(page))).toBe("");

  await (await held).fulfill({ json: { text: "late" } });
  await page.waitForFunction(() => !window.__TOVANE_RUNTIME__?.audio.isTranscribing);
  await switchSpace(page, "Alpha");
  await expect.poll(() => textIn(messageBox(page))).toBe("Note: late");
});
