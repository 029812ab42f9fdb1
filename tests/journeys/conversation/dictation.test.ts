/*
 * Follows voice input from the microphone to the draft, through recordings that are stopped early,
 * fail, are tried again, are discarded, or are overtaken by a change of space, chat or
 * conversation. watchMicrophones and writeOn run in the page and share their state with the test
 * through fields on window. The transcribe request is where the journeys take control: a route
 * holds it, fails it or answers it with a chosen text, and without one the service replies with
 * "dictation" and a number.
 */
import type { Page, Route } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import { panelsOf } from "../../helpers/page/panels.ts";
import { chatRow, newConversation, switchSpace } from "../../helpers/page/sidebar.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import { button, messageBox, send, shownThread, textIn } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

declare global {
  interface Window {
    microphones: MediaStream[];
    /** The browser gives no microphone before it settles. */
    microphoneGate?: Promise<void>;
    openMicrophoneGate(): void;
    writing: ReturnType<typeof setInterval>;
  }
}

/** Runs in the page. */
function watchMicrophones() {
  // getUserMedia has to be called on navigator.mediaDevices, so the original is bound to it before
  // it is replaced.
  const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
  window.microphones = [];
  navigator.mediaDevices.getUserMedia = async (wish) => {
    // The gate is read at each call, so a test can set it after the watching has begun. Without a
    // gate there is nothing to wait for.
    await window.microphoneGate;
    const stream = await open(wish);
    window.microphones.push(stream);
    return stream;
  };
}

/** Runs in the page, which is never so busy that these keys seem to rest. */
function writeOn() {
  // A key event made by script types no letter, so the draft stays as it is while the app sees
  // somebody writing.
  const press = () =>
    document.activeElement?.dispatchEvent(
      new KeyboardEvent("keydown", { key: "x", bubbles: true }),
    );
  window.writing = setInterval(press, 50);
  press();
}

/**
 * One entry for each microphone opened since the watching began, in that order. A stream is no
 * longer active once its tracks have been stopped.
 */
const openMicrophones = (page: Page) =>
  page.evaluate(() => window.microphones.map(({ active }) => active));

/** By the keys: the toast of a failure may lie above the button. */
async function beginToSpeak(page: Page) {
  await button(page, "Voice input").press("Enter");
  // A level other than zero shows that sound is arriving, which the button alone wouldn't tell.
  await page.waitForFunction(() => window.__TOVANE_RUNTIME__?.audio.levels.some(Boolean));
  await button(page, "Send").waitFor({ state: "detached" });
  // The recorder has nothing to give before its first packet is full.
  await page.waitForTimeout(200);
}

async function dictate(page: Page) {
  await beginToSpeak(page);
  await button(page, "Stop recording").press("Enter");
}

journey(
  "dictated text joins the draft; what fails is there after one more try, in its order",
  async ({ page, ownService, expect }) => {
    const { url } = ownService;
    await signIn(page, { url });
    await page.evaluate(watchMicrophones);
    await messageBox(page).fill("Note:");

    // With the gate shut, the recording is stopped before the browser has given a microphone. The
    // stream that comes afterwards must be closed again.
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

    // Two kinds of failure follow each other, an answer with status 500 and a service that has
    // stopped. Neither may change the draft.
    await ask(url, "POST /dev/faults", { method: "POST", path: "/transcribe", status: 500 });
    await dictate(page);
    await page.getByText("This failure was asked for.").waitFor();
    await ownService.stop();
    await dictate(page);
    await page.getByText("Couldn't reach the server").waitFor();
    expect(await textIn(messageBox(page))).toBe("Note: dictation 1");
    // Four microphones were opened: for the recording stopped early, the one written down and the
    // two that failed. They must all have been released.
    expect(await openMicrophones(page)).toEqual([false, false, false, false]);

    const held: Route[] = [];
    await page.route("**/transcribe", (route) => void held.push(route));
    await button(page, "Try again").click();
    // One press of the button tries both failed recordings again. The service is still stopped, so
    // the test answers them itself.
    await expect.poll(() => held.length).toBe(2);
    await messageBox(page).focus();
    await page.evaluate(writeOn);
    // pop takes the later request first, so "second" is answered before "first", yet the draft has
    // to take them in the order of speaking.
    for (const text of ["second", "first"]) await held.pop()?.fulfill({ json: { text } });
    // Longer than a rest between two words.
    await page.waitForTimeout(1000);
    expect(await textIn(messageBox(page))).toBe("Note: dictation 1");
    // Both texts were held back while keys kept coming, and they go in once the writing rests.
    await page.evaluate(() => clearInterval(window.writing));
    await expect.poll(() => textIn(messageBox(page))).toBe("Note: dictation 1 first second");
  },
);

journey(
  "a discarded recording is back after an undo, but at no later start",
  async ({ page, expect }) => {
    const failure = page.getByText("Dictation needs");
    // An answer with status 501 is what brings up the message that failure looks for.
    const hasNoModel = () =>
      page.route("**/transcribe", (route) => route.fulfill({ status: 501, json: {} }));
    await hasNoModel();
    await signIn(page);
    await dictate(page);
    await failure.waitFor();
    await page.reload();
    await button(page, "Discard recording").click();
    await failure.waitFor({ state: "detached" });
    await (await panelsOf(page)).getByRole("button", { name: "Undo" }).click();
    await failure.waitFor();
    await page.unroute("**/transcribe");
    // The undo has to bring back the recording itself and not just its message, as it is sent from
    // here.
    await button(page, "Try again").click();
    const written = messageBox(page).getByText(/^dictation/);
    await written.waitFor();

    await hasNoModel();
    await dictate(page);
    await button(page, "Discard recording").click();
    await page.unroute("**/transcribe");
    await page.reload();
    await written.waitFor();
    // A recording that had survived the discarding would be sent after the reload, so the draft is
    // read once nothing is being transcribed.
    await page.waitForFunction(() => !window.__TOVANE_RUNTIME__?.audio.isTranscribing);
    // The pattern allows for one dictation, so a second text behind it would fail.
    expect(await textIn(messageBox(page))).toMatch(/^dictation \d+$/);
  },
);

journey("a text that comes after a change of space is in the draft", async ({ page, expect }) => {
  // Resolves with the transcribe request and leaves it unanswered, so the test decides when the
  // text arrives.
  const held = new Promise<Route>((resolve) => page.route("**/transcribe", resolve));
  await signIn(page, { spaces: ["Alpha", "Beta"] });
  await messageBox(page).fill("Note:");
  await dictate(page);
  await switchSpace(page, "Beta");
  await expect.poll(() => textIn(messageBox(page))).toBe("");

  // The text comes while Beta is shown, but it belongs to the draft in which it was spoken, that
  // of Alpha.
  await (await held).fulfill({ json: { text: "late" } });
  await page.waitForFunction(() => !window.__TOVANE_RUNTIME__?.audio.isTranscribing);
  await switchSpace(page, "Alpha");
  await expect.poll(() => textIn(messageBox(page))).toBe("Note: late");
});

journey(
  "a text that comes once its new conversation has begun is in that",
  async ({ page, expect }) => {
    const held = new Promise<Route>((resolve) => page.route("**/transcribe", resolve));
    await signIn(page);
    await page.evaluate(() => void window.__TOVANE_RUNTIME__?.panes.chat.openNew());
    await page.locator("[data-new-tab-page]").waitFor();
    // This is spoken before the conversation exists. Sending "Plans" creates it, and the text that
    // comes later has to find its way into the new draft.
    await dictate(page);
    await send(page, "Plans");
    await chatRow(page, "Plans").waitFor();
    await (await held).fulfill({ json: { text: "and more" } });
    await expect.poll(() => textIn(messageBox(page))).toBe("and more");
  },
);

journey("a recording ends when another chat covers its own", async ({ page, expect }) => {
  await signIn(page);
  await page.evaluate(watchMicrophones);
  await newConversation(page);
  await send(page, "Plans");
  await chatRow(page, "Plans").waitFor();
  await chatRow(page, "Tovane").click();
  await shownThread(page, "Tovane").waitFor();
  await beginToSpeak(page);
  // Nobody presses Stop here: showing the other chat ends the recording. What was said until then
  // is still written down, in the draft of the chat where it was spoken.
  await chatRow(page, "Plans").click();
  await expect.poll(() => openMicrophones(page)).toEqual([false]);
  await page.waitForFunction(() => !window.__TOVANE_RUNTIME__?.audio.isTranscribing);
  expect(await textIn(messageBox(page))).toBe("");
  await chatRow(page, "Tovane").click();
  await messageBox(page)
    .getByText(/^dictation/)
    .waitFor();
});
