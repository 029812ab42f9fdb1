/*
 * Drives the chat page through two journeys about what a reply shows while it streams and once it
 * is saved. Both script the agent's reply with a play message, wait until it is saved, and then
 * read the page. The first watches from inside the page with an observer that is set up while the
 * reply is still coming. The second notes dialogs and outside requests before it opens the thread
 * and checks the dialogs late, so the steps between are covered too.
 */
import type { Page } from "playwright-core";
import { inject } from "vitest";
import {
  openMainThread,
  send,
  transcript,
  waitForSavedReply,
} from "../../helpers/page/thread-pane.ts";
import { copyingJourney, journey } from "../journey.ts";

const play = (page: Page, ...steps: object[]) => send(page, `/play ${JSON.stringify(steps)}`);

journey(
  "keeps a selection while the reply streams on, and looks the same after a reload",
  async ({ page, expect }) => {
    await openMainThread(page);
    const parts = Array.from(
      { length: 6 },
      (_, index) =>
        `## Part ${index}\n\n- **a** b\n- c\n\n| d |\n|---|\n| e |\n\n\`\`\`sh\nf g\n\`\`\``,
    );
    await play(page, { text: `First words.\n\n${parts.join("\n\n")}\n\nLast words.`, ms: 4000 });

    // In the page and at once, so that the rest of the reply is still to come on a slow machine too.
    const seen = await page.evaluateHandle(() => {
      const seen = { wasStreaming: false, changes: 0, strayCursors: 0 };
      new MutationObserver((records) => {
        // Looked up anew for each batch of changes, by its whole text, so a paragraph put in place
        // of the old one is watched from then on.
        const first = [...document.querySelectorAll("[role=log] p")].find(
          (p) => p.textContent === "First words.",
        );
        const cursor = document.querySelector(".streaming-cursor");
        // Once something follows the paragraph, its text is complete and it must not change any
        // more.
        if (!first?.nextSibling) return;
        // Counted before the check for a cursor, so that changes made when the cursor goes at the
        // end count as well.
        if (seen.wasStreaming)
          seen.changes += records.filter(({ target }) => first.contains(target)).length;
        if (!cursor) return;
        if (!seen.wasStreaming && !first.contains(cursor)) {
          seen.wasStreaming = true;
          getSelection()?.selectAllChildren(first);
        }
        // Covers what stands after the cursor in the reply. A table may have its row count there,
        // such as "1 row", which is taken out first; other text means that the cursor is not at
        // the end.
        const behind = new Range();
        behind.selectNodeContents(first.parentNode as Node);
        behind.setStartAfter(cursor);
        if (
          behind
            .toString()
            .replace(/\d rows?/, "")
            .trim()
        )
          seen.strayCursors++;
      }).observe(document.body, { subtree: true, childList: true, characterData: true });
      return seen;
    });
    await waitForSavedReply(page);
    const last = transcript(page).getByText("Last words.", { exact: true });
    await last.waitFor();
    await page.locator(".streaming-cursor").waitFor({ state: "detached" });
    // The first value shows that the observer did meet a running stream; without it the two zeros
    // would prove nothing.
    expect(await seen.jsonValue()).toEqual({ wasStreaming: true, changes: 0, strayCursors: 0 });
    expect(await page.evaluate(() => String(getSelection()).trim())).toBe("First words.");

    // The locator is resolved at each call, so after the reload this reads the new page's reply.
    const markup = () => last.locator("..").innerHTML();
    const streamed = await markup();
    await page.reload();
    expect(await markup()).toBe(streamed);
  },
);

copyingJourney(
  "runs nothing that a reply holds, and shows its pictures and files",
  async ({ page, context, expect }) => {
    const alerts: string[] = [];
    page.on("dialog", (dialog) => alerts.push(dialog.message()));
    const stranger = "https://stranger.test";
    const told: string[] = [];
    await context.route(`${stranger}/**`, (route) => {
      told.push(new URL(route.request().url()).pathname);
      return route.fulfill({ path: "frontend/public/share.png" });
    });
    await openMainThread(page);
    const samples = `${inject("serviceUrl")}/samples`;
    // A picture that takes ten seconds counts as gone, and a busy machine can take as long for its first load.
    await page.evaluate(async (src) => {
      const photo = Object.assign(new Image(), { src });
      await photo.decode();
      Object.assign(window, { photo });
    }, `${samples}/photo.jpg`);
    const html = "<img src=x onerror=alert(2)>";
    await play(
      page,
      {
        text: `[x](javascript:alert(1)) ${html}\n\n![Photo](${samples}/photo.jpg)\n\n![Gone](${samples}/gone.png)\n\n![](example.org)\n\n![Plan](${stranger}/secret.png)`,
        ms: 1,
      },
      {
        links: [
          {
            url: "https://example.org/",
            title: "A known page",
            image: `${stranger}/page.png`,
            favicon: `${stranger}/icon.png`,
          },
        ],
      },
    );
    await waitForSavedReply(page);
    await transcript(page).getByRole("link", { name: "A known page" }).waitFor();
    const unsafe = transcript(page).getByText(`x ${html}`, { exact: true });
    // The click lands on the x, where the script link would be; no element inside means that
    // neither a link nor a picture was made.
    await unsafe.click({ position: { x: 3, y: 10 } });
    expect(await unsafe.locator("*").count()).toBe(0);

    await transcript(page)
      .getByRole("button", { name: /^Gone — / })
      .click();
    await expect
      .poll(() => page.evaluate(() => navigator.clipboard.readText()))
      .toBe(`${samples}/gone.png`);

    // The address of a picture may hold what the agent knows.
    expect(told).toEqual([]);
    await page.getByRole("button", { name: "Show pictures from stranger.test" }).click();
    await transcript(page).getByRole("img", { name: "Plan" }).waitFor();
    // One click lets through the pictures of the whole host. Repeats and the order of requests
    // don't matter, so the paths are made unique and sorted.
    await expect
      .poll(() => [...new Set(told)].sort())
      .toEqual(["/icon.png", "/page.png", "/secret.png"]);

    await transcript(page).getByRole("img", { name: "Photo" }).click();
    const large = page.getByRole("dialog").getByRole("img", { name: "Photo" });
    await large.hover({ position: { x: 200, y: 100 } });
    const before = await large.boundingBox();
    await page.keyboard.down("Control");
    await page.mouse.wheel(0, -50);
    await page.keyboard.up("Control");
    const scale = async () => Number((await large.boundingBox())?.width) / Number(before?.width);
    await expect.poll(scale).toBeGreaterThan(1.8);
    // What was under the pointer is still there.
    const moved = Number(before?.x) - Number((await large.boundingBox())?.x);
    // The pointer is 200 pixels from the left edge, so at scale s that edge moves left by 200 × (s
    // − 1): 200 pixels at a scale of 2.
    expect(Math.abs(moved - 200 * ((await scale()) - 1))).toBeLessThan(3);
    await page.keyboard.press("Escape");
    await large.waitFor({ state: "detached" });
    expect(alerts).toEqual([]);

    await send(page, "[mock:links]");
    const workTabs = () =>
      page.evaluate(() => {
        const panes = window.__TOVANE_RUNTIME__?.panes;
        return [panes?.activePaneId, panes?.work.tabs.tabs.map(({ displayTitle }) => displayTitle)];
      });
    await waitForSavedReply(page, 4);
    await page.getByRole("link", { name: "Link 2", exact: true }).click({ modifiers: ["Control"] });
    await expect.poll(workTabs).toEqual(["chat", ["guide.md"]]);
    // Without Control the work pane becomes active, and the new tab takes the place of the one
    // opened before.
    await page.getByRole("link", { name: "Link 1", exact: true }).click();
    await expect.poll(workTabs).toEqual(["work", ["readme.md"]]);
  },
);
