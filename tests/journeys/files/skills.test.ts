/*
 * Drives a sample skill and a sample plan through the page, and compares the outcome with what
 * lies on disk or stands in the thread. Both journeys begin with openSample, which opens a file in
 * the page and answers its path on disk. With that path the test reads or rewrites the very file
 * that the page shows.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import type { TestAccount } from "../../helpers/page/sign-in.ts";
import {
  messageBox,
  send,
  shownTexts,
  textIn,
  transcript,
  waitForSavedReply,
} from "../../helpers/page/thread-pane.ts";
import { threadJourney } from "../journey.ts";

/** Has the agent make the samples, and opens one. Answers where it lies. */
async function openSample(
  page: Page,
  { spaceId, url }: TestAccount,
  path: string,
): Promise<string> {
  await send(page, "[mock:files]");
  await waitForSavedReply(page, 2);
  await transcript(page).getByText(path, { exact: true }).click();
  const { body: drive } = await ask(url, "GET /dev/drive");
  // The name alone does not settle it: the entry must also belong to the space of this account.
  const samples = drive.find((one: { spaceId: string; name: string }) => {
    return one.spaceId === spaceId && one.name === "Samples";
  });
  return join(samples.folder, path);
}

threadJourney(
  "a field of a skill keeps what is typed, and every other line",
  async ({ page, account, expect }) => {
    const path = await openSample(page, account, "digest/SKILL.md");
    // The whole file is kept, so that the comparisons below also notice a change in a line that
    // nobody edited.
    const before = readFileSync(path, "utf8");
    const description = page.getByRole("textbox", { name: "When to use" });
    await description.click();
    await page.keyboard.press("ControlOrMeta+a");
    // Quotes, a colon and a # have a meaning in YAML, so this text must be quoted and escaped when
    // it is saved.
    await page.keyboard.type('"Daily": #1');
    // In the middle too, the caret stays.
    await page.keyboard.press("Home");
    // Two letters are needed: if the caret jumped to the end after the first, the b would land
    // behind the 1.
    await page.keyboard.type("ab");
    expect(await description.inputValue()).toBe('ab"Daily": #1');
    await page.keyboard.press("Backspace");
    await page.keyboard.press("Backspace");
    await page.keyboard.press("ControlOrMeta+s");
    // With the m flag, ^ and $ match at line ends, so one line is replaced and the rest stays as
    // it was read.
    const edited = before.replace(/^description: .*$/m, String.raw`description: "\"Daily\": #1"`);
    await expect.poll(() => readFileSync(path, "utf8")).toBe(edited);

    // Empty lines above the instructions belong to nothing, so they must not pile up.
    await page.getByRole("textbox", { name: "Instructions" }).focus();
    await page.keyboard.press("ControlOrMeta+Home");
    // The caret stands before "Digest" in the heading. The two line breaks make empty lines above
    // it, which the saved file must not have; "First. " joins the heading, as "# First. Digest".
    await page.keyboard.type("\n\nFirst. ");
    await page.keyboard.press("ControlOrMeta+s");
    const written = edited.replace("\n# Digest", "\n# First. Digest");
    await expect.poll(() => readFileSync(path, "utf8")).toBe(written);
  },
);

threadJourney("a plan begins and goes on above its file", async ({ page, account, expect }) => {
  const path = await openSample(page, account, "launch.plan.md");
  const header = page.locator("[data-tab-id][aria-hidden=false] header");
  const control = (name: string) => header.getByRole("button", { name, exact: true });
  await messageBox(page).fill("And hurry.");
  // The second click must not send the plan again; the count of matching messages below has to be
  // 1.
  await control("Start").dblclick();
  await control("Start").waitFor({ state: "detached" });
  const begun = /^Implement the plan in launch\.plan\.md\./;
  await expect.poll(async () => (await shownTexts(page))[2]).toMatch(begun);

  // Ticks the first open box from outside the page, as replace with a string changes one match.
  writeFileSync(path, readFileSync(path, "utf8").replace("[ ]", "[x]"));
  await control("Continue").click();
  // One line of proposal, an empty line, then the draft typed before Start, which must have
  // survived it.
  const proposal = /^Continue working on the plan in launch\.plan\.md\.[^\n]+\n\nAnd hurry\.$/;
  await expect.poll(() => textIn(messageBox(page))).toMatch(proposal);
  expect((await shownTexts(page)).filter((text) => begun.test(text))).toHaveLength(1);

  await control("File actions").click();
  await page.getByText("Unlink from thread").click();
  await control("Continue").waitFor({ state: "detached" });
});
