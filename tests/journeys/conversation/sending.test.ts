/*
 * Checks that what a user writes reaches the agent once and in order, and outlasts reloads,
 * outages, closed tabs and changes of account. Journeys cause trouble by stopping the service, by
 * intercepting requests or by asking the service to refuse one. Many then read the thread back
 * through conversation, which cuts it to the user's words and a mark for each answer, so one
 * comparison shows losses, repeats and wrong order. Most replies are kept short with brief, and
 * waitForSavedReply is given the count of messages, two for each turn.
 */
import type { Page } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import { waitForUploads } from "../../helpers/page/local-database.ts";
import { chatRow, newConversation } from "../../helpers/page/sidebar.ts";
import { signIn, storeAccount } from "../../helpers/page/sign-in.ts";
import {
  button,
  editBox,
  editMessage,
  editorOf,
  emptyThread,
  messageBox,
  openMainThread,
  send,
  shownPane,
  shownTexts,
  shownThread,
  textIn,
  transcript,
  waitForSavedReply,
} from "../../helpers/page/thread-pane.ts";
import { journey, threadJourney } from "../journey.ts";

/** A message with a short answer. */
const brief = (words: string) => `${words} [mock:text-only,100]`;
/**
 * Matches a text that starts with 1 as a whole word, so "1 2" counts and "10" does not. What a
 * test sends must not start that way, or it would be taken for an answer.
 */
const answer = /^1\b/;

/**
 * The refusal is used up by one post to the stream, whichever comes next, so it has to be ordered
 * right before the message it is meant for.
 */
const refuseNextPost = (url: string) =>
  ask(url, "POST /dev/faults", { method: "POST", path: "/chat/stream", status: 429, times: 1 });

/** What the user said, without its script, and "answer" for each reply that counts. */
async function conversation(page: Page): Promise<string[]> {
  // "two [mock:text-only,100]" is cut at " [" and becomes "two".
  return (await shownTexts(page)).map((text) =>
    answer.test(text) ? "answer" : (text.split(" [")[0] ?? ""),
  );
}

function attach(page: Page, name: string) {
  const file = { name, mimeType: "text/plain", buffer: Buffer.from(`inside ${name}`) };
  return shownPane(page).locator("input[type=file]").setInputFiles(file);
}

/** The files that the browser keeps for any account. */
function keptFiles(page: Page): Promise<string[]> {
  return page.evaluate(async () => {
    // The caches belong to the browser's origin and not to an account, so this finds files of
    // users who are not logged in too.
    const names = (await caches.keys()).filter((name) => name.includes("unsent"));
    const kept = await Promise.all(names.map(async (name) => (await caches.open(name)).keys()));
    return kept.flat().map(({ url }) => url);
  });
}

async function converse(page: Page, ...messages: string[]) {
  for (const [index, words] of messages.entries()) {
    await send(page, brief(words));
    // Counts from an empty thread: the second message waits for 2 × 1 + 2 = 4 messages. Waiting
    // for each reply keeps the turns apart.
    await waitForSavedReply(page, 2 * index + 2);
  }
}

/**
 * After Enter the page may ask whether later messages should go; the caller has to answer that.
 */
async function edit(page: Page, old: string, words: string) {
  await editMessage(page, old);
  await editBox(page).fill(brief(words));
  await page.keyboard.press("Enter");
}

journey(
  "a message sent without a service shows in the next frame, outlasts its page and is answered once",
  async ({ page, context, expect, ownService }) => {
    const { url } = ownService;
    await signIn(page, { url });
    await emptyThread(page).waitFor();
    // The page must be ready before the service stops, since it could not load the rest
    // afterwards.
    await editorOf(messageBox(page)).waitFor();
    await ownService.stop();

    await messageBox(page).fill(brief("anyone there"));
    // Key and reading share one call in the page, because a round trip to the test could let
    // further frames pass.
    const nextFrame = await messageBox(page).evaluate(async (box) => {
      box.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true }));
      await new Promise(requestAnimationFrame);
      return [
        box.textContent,
        document.querySelector("[data-row] [data-segment=text]")?.textContent,
      ];
    });
    expect(nextFrame).toEqual(["", brief("anyone there")]);
    // With its page gone and the service still down, the message can only come back from what the
    // browser has stored.
    await page.close();

    await ownService.restart();
    const next = await context.newPage();
    await next.goto(url);
    // Both pages share one context and so its storage; the new page sends the message without
    // being asked.
    await waitForSavedReply(next);
    await send(next, brief("and now"));
    await waitForSavedReply(next, 4);
    expect(await conversation(next)).toEqual(["anyone there", "answer", "and now", "answer"]);
  },
);

journey(
  "messages sent before the code that sends them has come are sent as they were, in order and once",
  async ({ page, context, expect }) => {
    await openMainThread(page);
    const sendingCode = "**/assets/late-code*";
    const sendAndTypeOn = async (...messages: string[]) => {
      await editorOf(messageBox(page)).waitFor();
      for (const words of messages) {
        await messageBox(page).fill(brief(words));
        await page.keyboard.press("Enter");
      }
      await page.keyboard.type("and so");
      expect(await textIn(messageBox(page))).toBe("and so");
      await transcript(page)
        .getByText(messages.at(-1) ?? "")
        .waitFor();
    };

    let arrive = () => {};
    const arrival = new Promise<void>((resolve) => {
      arrive = resolve;
    });
    // Holds the request for the code until arrive is called, so the messages are written while the
    // code is not there.
    await context.route(sendingCode, (route) => arrival.then(() => route.continue()));
    await page.reload();
    await sendAndTypeOn("one", "two");
    arrive();
    await waitForSavedReply(page, 4);
    await context.unroute(sendingCode);

    // Now the code fails to load instead of being late; the messages and the draft have to outlast
    // the reload that the page offers.
    await context.route(sendingCode, (route) => route.fulfill({ status: 404 }));
    await page.reload();
    await sendAndTypeOn("three", "four");
    await button(page, "Reload").click();
    await context.unroute(sendingCode);
    await waitForSavedReply(page, 8);
    const answered = ["one", "two", "three", "four"].flatMap((words) => [words, "answer"]);
    expect(await conversation(page)).toEqual(answered);
    expect(await textIn(messageBox(page))).toBe("and so");
  },
);

journey(
  "messages written in two windows while the service is down are answered in their order, before a new one",
  async ({ page, context, expect, ownService }) => {
    await signIn(page, { url: ownService.url });
    const other = await context.newPage();
    await other.goto(ownService.url);
    for (const window of [page, other]) await editorOf(messageBox(window)).waitFor();
    await ownService.stop("SIGKILL");
    const numbers = ["one", "two", "three", "four", "five"];
    for (const [index, words] of numbers.entries()) {
      await send(index % 2 ? other : page, brief(words));
      // Both windows must show a message before the next is written, or the order between the
      // windows would not be settled.
      for (const window of [page, other]) await transcript(window).getByText(words).waitFor();
    }
    await ownService.restart();
    // Sent as soon as the service is back, so it may meet the five stored messages on their way;
    // it still has to come last.
    await send(page, brief("six"));
    await waitForSavedReply(page, 12);
    const answered = [...numbers, "six"].flatMap((words) => [words, "answer"]);
    expect(await conversation(page)).toEqual(answered);
  },
);

journey(
  "messages sent while the agent works are answered in their order, also one that is never posted",
  async ({ page, expect }) => {
    await openMainThread(page);
    // The post with the third message is cut off in the browser, so its answer shows that the
    // message reached the service by another way.
    await page.route("**/chat/stream", (route) =>
      route.request().postData()?.includes("third") ? route.abort() : route.continue(),
    );
    await send(page, "first [mock:text-only,2500]");
    await transcript(page).getByText(answer).waitFor();
    await send(page, brief("second"));
    await send(page, brief("third"));
    await waitForSavedReply(page, 6);
    expect(await conversation(page)).toEqual([
      "first",
      "answer",
      "second",
      "answer",
      "third",
      "answer",
    ]);
  },
);

journey(
  "a file that failed goes out with Retry, after a reload",
  async ({ page, ownService, expect }) => {
    await signIn(page, { url: ownService.url });
    await page.route("**/thread-files/upload", (route) => route.fulfill({ status: 500 }));
    await attach(page, "notes.txt");
    await send(page, "read this");
    await page.getByRole("status").getByText("Didn't send").waitFor();
    // From here an upload would work, yet the failure has to be shown again after the reload until
    // the user asks for a retry.
    await page.unroute("**/thread-files/upload");
    await page.reload();
    await transcript(page).getByText("notes.txt: Upload failed (500)").waitFor();
    // The second click must not send it twice: one message and one reply are expected below.
    await button(page, "Retry").dblclick();
    await page.locator("[data-row=assistant-segment]", { hasText: "notes.txt" }).waitFor();
    await button(page, "Allow").waitFor();
    expect(await shownTexts(page)).toHaveLength(2);
    expect(await page.getByText("Didn't send").count()).toBe(0);

    const left = await page.evaluate(async () => {
      const { files, panes, space } = window.__TOVANE_RUNTIME__ ?? {};
      const path = panes?.chat.tab?.content?.view.messages[0]?.files?.[0]?.path ?? "";
      // Fetches the stored file back to compare its content, and lists the browser's own copies,
      // which must be gone.
      const url = await files?.resolveFileUrl(space?.currentSpaceId ?? "", path);
      return { sent: await (await fetch(url ?? "")).text(), kept: await files?.listLocalFileIds() };
    });
    expect(left).toEqual({ sent: "inside notes.txt", kept: [] });
  },
);

journey(
  "a message whose tab is closed during its upload is sent and answered",
  async ({ page, expect }) => {
    await openMainThread(page);
    await newConversation(page);
    // On a busy machine the file's three seconds would be over too soon.
    await page.route("**/thread-files/upload", async (route) => {
      // The other thread shows once the tab is closed, so the upload is held until then and
      // outlasts its tab.
      await shownThread(page, "Tovane").waitFor();
      await route.continue();
    });
    await attach(page, "mock-slow.txt");
    await send(page, "Slowly");
    await page.getByRole("status", { name: "Uploading" }).waitFor();
    // Waiting starts before the tab is closed, so a quick response isn't missed.
    const posted = page.waitForResponse("**/chat/stream");
    await page.evaluate(() => {
      const chat = window.__TOVANE_RUNTIME__?.panes.chat;
      chat?.closeThread(chat.threadId ?? "");
    });
    expect((await posted).status()).toBe(202);

    await chatRow(page, "Slowly").click();
    await page.locator("[data-row=assistant-segment]", { hasText: "mock-slow.txt" }).waitFor();
    expect(await shownTexts(page)).toHaveLength(2);
  },
);

journey(
  "an edit replaces all that follows, on both devices; one that is refused costs nothing",
  async ({ page, otherPage, ownService: { url }, expect }) => {
    const { email } = await signIn(page, { url });
    await converse(page, "one", "two", "three", "four");
    await signIn(otherPage, { url, email });
    await waitForSavedReply(otherPage, 8);

    await edit(page, "two", "deux");
    // The edit would delete later messages, so it is confirmed first. The typing after it goes to
    // the main box without a click, which shows where the focus went.
    await button(page, "Submit").click();
    await page.keyboard.type("next");
    await expect.poll(() => textIn(messageBox(page))).toBe("next");
    for (const device of [page, otherPage]) {
      await waitForSavedReply(device, 4);
      expect(await conversation(device)).toEqual(["one", "answer", "deux", "answer"]);
    }

    await refuseNextPost(url);
    await edit(page, "one", "un");
    await button(page, "Submit").click();
    await page.getByText("Didn't send").waitFor();
    // The refused edit stands after the turn it was to replace, and nothing is deleted until the
    // service takes it.
    const kept = ["one", "answer", "un", "deux", "answer"];
    await expect.poll(() => conversation(page)).toEqual(kept);
    await waitForUploads(page);
    await page.reload();
    await page.getByText("Didn't send").waitFor();
    await page.getByText("Too many requests").waitFor();
    await expect.poll(() => conversation(page)).toEqual(kept);

    await transcript(page).getByRole("button", { name: "Retry" }).click();
    for (const device of [page, otherPage]) {
      await waitForSavedReply(device, 2);
      expect(await conversation(device)).toEqual(["un", "answer"]);
    }
  },
);

journey(
  "a refused message says so after a reload too, and Retry leaves a new draft alone",
  async ({ page, ownService: { url }, expect }) => {
    await signIn(page, { url });
    await refuseNextPost(url);
    await send(page, brief("too soon"));
    const banner = page.getByRole("alert").filter({ hasText: "Too many requests" });
    await banner.waitFor();
    await page.reload();
    await banner.waitFor();
    await messageBox(page).fill("a new draft");
    await banner.getByRole("button", { name: "Retry" }).click();
    await waitForSavedReply(page);
    expect(await conversation(page)).toEqual(["too soon", "answer"]);
    expect([await textIn(messageBox(page)), await banner.count()]).toEqual(["a new draft", 0]);

    // A retry that does not get through before its page ends is made by the next one.
    await refuseNextPost(url);
    await send(page, brief("once more"));
    await banner.waitFor();
    // The request is cut off and its failure awaited, so the page closes with the retry still
    // undone.
    await page.route("**/chat/stream", (route) => route.abort());
    const lost = page.waitForEvent("requestfailed", (request) => request.url().endsWith("/stream"));
    await banner.getByRole("button", { name: "Retry" }).click();
    await lost;
    const next = await page.context().newPage();
    // Closed before the new page loads, so that the retry must be the new page's work.
    await page.close();
    await next.goto(url);
    await waitForSavedReply(next, 4);
    expect(await conversation(next)).toEqual(["too soon", "answer", "once more", "answer"]);
  },
);

threadJourney(
  "the same words typed again at once are a second message",
  async ({ page, expect }) => {
    for (const _ of ["first", "second"]) {
      await messageBox(page).pressSequentially("yes");
      // The key bounces.
      await page.keyboard.press("Enter");
      // The box is empty by now, so this Enter must send nothing.
      await page.keyboard.press("Enter");
    }
    const sent = shownPane(page).locator("[data-row=user]");
    await expect.poll(() => sent.allTextContents()).toEqual(["yes", "yes"]);
  },
);

journey(
  "an edit made offline asks again before it deletes what another device has sent since",
  async ({ page, otherPage, expect }) => {
    const { email } = await signIn(page);
    await signIn(otherPage, { email });
    await converse(page, "one");
    await waitForSavedReply(otherPage, 2);
    const question = page.getByRole("dialog", { name: "Submit from previous message?" });

    await page.context().setOffline(true);
    await edit(page, "one", "un");
    // Sent while the first device is offline, so that device learns of it after its edit was made.
    await send(otherPage, brief("two"));
    await waitForSavedReply(otherPage, 4);
    await page.context().setOffline(false);
    await question.getByRole("button", { name: "Cancel" }).click();
    const all = ["one", "answer", "two", "answer"];
    for (const device of [page, otherPage]) {
      // Sorting leaves the place of the unsent edit open; what counts is that cancelling deleted
      // nothing.
      await expect
        .poll(async () => (await conversation(device)).toSorted())
        .toEqual([...all, "un"].toSorted());
    }

    await page.reload();
    await page.getByRole("alert").getByRole("button", { name: "Retry" }).click();
    await question.getByRole("button", { name: "Submit" }).click();
    for (const device of [page, otherPage]) {
      await expect.poll(() => conversation(device)).toEqual(["un", "answer"]);
    }
  },
);

journey("an open edit and attached files outlast a reload", async ({ page, expect }) => {
  await openMainThread(page);
  await converse(page, "one");
  await attach(page, "notes.txt");
  await messageBox(page).fill("read this");
  await editMessage(page, "one");
  await editBox(page).fill(brief("un"));
  // The file must be stored before the reload, or there would be nothing to bring back.
  await expect.poll(() => keptFiles(page)).toHaveLength(1);
  await page.reload();
  await transcript(page).getByRole("textbox").waitFor();

  // The main box would take the edit's place.
  await messageBox(page).press("Enter");
  await editBox(page).press("Enter");
  // The Enter in the main box sent nothing while the edit was open: its text is not in the list
  // yet.
  await expect.poll(() => conversation(page)).toEqual(["un", "answer"]);
  await waitForSavedReply(page, 2);
  await messageBox(page).press("Enter");
  await page.locator("[data-row=assistant-segment]", { hasText: "notes.txt" }).waitFor();
  expect((await conversation(page))[2]).toBe("read this");
  await expect.poll(() => keptFiles(page)).toEqual([]);
});

journey(
  "what is unsent waits through a change of account, and goes with a log-out",
  async ({ page, expect }) => {
    const ben = await storeAccount(page);
    const anna = await openMainThread(page);
    await attach(page, "mock-fail.txt");
    await send(page, "private one");
    await page.getByText("Didn't send").waitFor();
    await attach(page, "notes.txt");
    await messageBox(page).fill("private two");
    // One file belongs to the failed message, the other to the draft.
    await expect.poll(() => keptFiles(page)).toHaveLength(2);

    const enter = (id: string) =>
      page.evaluate((userId) => window.__TOVANE_RUNTIME__?.session.enter(userId), id);
    await enter(ben.userId);
    // Neither the failed message nor the draft may show for the other account.
    await emptyThread(page).waitFor();
    expect(await textIn(messageBox(page))).toBe("");
    await enter(anna.userId);
    await transcript(page).getByText("mock-fail.txt: The file could not be stored.").waitFor();
    await page.getByLabel("Attachments").getByText("notes.txt").waitFor();
    expect(await textIn(messageBox(page))).toBe("private two");

    const reloaded = page.waitForEvent("load");
    // The void keeps the promise from being awaited: the log-out reloads the page, which would
    // break off the call.
    await page.evaluate(() => void window.__TOVANE_RUNTIME__?.session.logOut());
    await reloaded;
    // Both texts start with "private", so one search finds either.
    expect(await page.evaluate(() => JSON.stringify(localStorage))).not.toContain("private");
    expect(await keptFiles(page)).toEqual([]);
  },
);
