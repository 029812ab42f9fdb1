import type { Page } from "playwright-core";
import {
  button,
  counted,
  openActivity,
  openMainThread,
  pressStop,
  send,
  shownTexts,
  stopButton,
  transcript,
  waitForSavedReply,
} from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

/**
 * From now on notes every change of the transcript that is more than growth: an element with text
 * that leaves, or a text that does not go on from what it was.
 */
async function watchForFlicker(page: Page): Promise<() => Promise<string[]>> {
  const faults = await transcript(page).evaluateHandle((log) => {
    const found: string[] = [];
    new MutationObserver((changes) => {
      for (const { type, target, oldValue, removedNodes } of changes) {
        // The count of rows under a table is no text of the reply.
        const place = target.parentElement?.closest("[data-segment=text], [data-chrome]");
        const isText = place?.matches("[data-segment]");
        if (type === "characterData" && isText && !target.textContent?.startsWith(oldValue ?? "")) {
          found.push(`"${oldValue}" became "${target.textContent}"`);
        }
        for (const node of removedNodes) {
          const hadSegment =
            node instanceof Element && node.matches("[data-segment], :has([data-segment])");
          if (hadSegment) found.push(`"${node.textContent}" left`);
        }
      }
    }).observe(log, { subtree: true, childList: true, characterDataOldValue: true });
    return found;
  });
  return () => faults.jsonValue();
}

journey(
  "a reply counts to its end through every fault of the line, and nothing flickers",
  async ({ page, expect }) => {
    // So tall that no row leaves because it is far from the view.
    await page.setViewportSize({ width: 900, height: 4000 });
    await openMainThread(page);
    await send(page, "[mock:history,7]");
    await waitForSavedReply(page, 16);
    const flickers = await watchForFlicker(page);
    // The third of these begins a new page of the history.
    for (const [index, fault] of ["cut", "swap", "skip", "repeat", "garbage"].entries()) {
      const message = `[mock:text-only,600] [mock:${fault},5]`;
      await send(page, message);
      await waitForSavedReply(page, 18 + 2 * index);
      expect((await shownTexts(page)).slice(-2)).toEqual([message, counted(12)]);
    }
    expect(await flickers()).toEqual([]);
  },
);

journey(
  "a reload shows the paragraph so far without the service, and it goes on",
  async ({ page, expect }) => {
    await openMainThread(page);
    // Its first paragraph lasts a minute; colours that come late to code would count as flicker.
    await send(page, "[mock:text-only,600000]");
    const paragraph = page.locator("[data-row=assistant-segment] [data-segment=text]");
    await paragraph.filter({ hasText: counted(30) }).waitFor();

    let release = () => {};
    const held = new Promise<void>((resolve) => {
      release = resolve;
    });
    await page.route("**/chat/watch/**", (route) => held.then(() => route.continue()));
    await page.reload();
    await paragraph.filter({ hasText: counted(10) }).waitFor();
    const flickers = await watchForFlicker(page);
    const restored = (await paragraph.innerText()).trim().split(" ").length;
    release();
    await paragraph.filter({ hasText: counted(restored + 20) }).waitFor();
    expect([await paragraph.count(), await flickers()]).toEqual([1, []]);
    await pressStop(page);
  },
);

journey("Stop cancels the open call, and a reload shows the same", async ({ page, expect }) => {
  await openMainThread(page);
  // A call takes so long that the first is open whenever Stop is pressed.
  await send(page, "[mock:many-tools,30,30000]");
  const calls = page.locator("[data-segment=tool_call]");
  await calls.and(page.locator("[data-status=running]")).waitFor();
  await pressStop(page);
  const failed = calls.and(page.locator("[data-status=error]"));
  const readOpened = async () => {
    await failed.getByRole("button").click();
    await failed.getByText("Cancelled").waitFor();
    return calls.allInnerTexts();
  };
  const title = await failed.innerText();
  await waitForSavedReply(page);
  expect(await calls.allInnerTexts()).toEqual([title]);
  const shown = await readOpened();

  await page.reload();
  expect(await readOpened()).toEqual(shown);
  expect(shown).toHaveLength(1);
  await stopButton(page).waitFor({ state: "detached" });
});

journey(
  "a message sent while the agent works gets its own reply, word by word",
  async ({ page, expect }) => {
    await openMainThread(page);
    await send(page, "[mock:text-only,1500]");
    await send(page, "then [mock:text-only,60000]");
    // This reply is far from its end, so what shows of it has streamed.
    await expect.poll(async () => (await shownTexts(page))[3]).toContain(counted(10));
    expect((await shownTexts(page)).slice(0, 3)).toEqual([
      "[mock:text-only,1500]",
      counted(30),
      "then [mock:text-only,60000]",
    ]);
    await pressStop(page);
  },
);

journey(
  "an approval returns without a network, counts once, and ends on the other device too",
  async ({ page, otherPage, context, expect }) => {
    await openMainThread(page, otherPage);
    await send(page, "What is new?");
    await button(otherPage, "Allow").waitFor();
    await button(page, "Allow").waitFor();
    await Promise.all([page, otherPage].map(openActivity));
    const flickers = await Promise.all([page, otherPage].map(watchForFlicker));

    await context.setOffline(true);
    await button(page, "Allow").click();
    await page.getByRole("alert").filter({ hasText: "You're offline" }).waitFor();
    await context.setOffline(false);

    let answers = 0;
    page.on("request", (request) => request.url().endsWith("/chat/resume") && answers++);
    // Waits until it can be pressed.
    await button(page, "Allow").click({ trial: true });
    await button(page, "Allow").evaluate((allow: HTMLElement) => {
      allow.click();
      allow.click();
    });
    for (const [index, device] of [page, otherPage].entries()) {
      await waitForSavedReply(device, 2);
      expect((await shownTexts(device))[1]).toContain("in answer.md now.");
      expect(await button(device, "Allow").or(device.getByRole("alert")).count()).toBe(0);
      expect(await flickers[index]?.()).toEqual([]);
    }
    expect(answers).toBe(1);
  },
);
