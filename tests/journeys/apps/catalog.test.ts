/*
 * Checks what the client shows of an app that the agent has made: its parts in the settings, its
 * contents with runs and logs, and its sample states. Each journey starts the app over the API and
 * may get functions back that run its process or overwrite its files, so the app can change
 * without a hand on the page. The two longer journeys leave a text in the app's field and read it
 * again later, to show that the app was kept while other things were on view.
 */
import type { Page } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import { appLink, askForApp } from "../../helpers/page/sample-app.ts";
import { openSettings } from "../../helpers/page/settings-page.ts";
import { apiTokenOf, type TestAccount } from "../../helpers/page/sign-in.ts";
import { tabNamed } from "../../helpers/page/tab-strip.ts";
import { button } from "../../helpers/page/thread-pane.ts";
import { threadJourney } from "../journey.ts";

/**
 * Written over the app's config as a whole, this turns Report from a process with a schedule into
 * one that a webhook triggers. Sync is not among its components, so it must be written only after
 * the checks on the log of Sync.
 */
const withWebhook = `export default {
  components: [
    { name: "Board", type: "ui", path: "components/board" },
    {
      name: "Report",
      type: "process",
      path: "components/report",
      triggers: [{ name: "New order", kind: "webhook" }],
    },
  ],
};`;

/** Has the agent make an app, and starts its preview. */
async function startApp(page: Page, account: TestAccount) {
  const { url, spaceId } = account;
  const appId = await askForApp(page);
  const token = await apiTokenOf(account);
  const { status } = await ask(url, `POST /spaces/${spaceId}/apps/${appId}/start`, null, token);
  const run = () => ask(url, `POST /apps/${appId}/process/run`, null, token);
  const write = (path: string, content: string) =>
    ask(url, `POST /spaces/${spaceId}/containers/${appId}/write`, { path, content }, token);
  // The functions keep the app's id and the token, so a journey gives no more than a path and the
  // new content.
  return { run, status, write };
}

threadJourney(
  "an app that the agent has made runs, and ends from the card of its computer",
  async ({ page, account, expect }) => {
    // Only the status is compared; the functions in the result are left out of account.
    expect(await startApp(page, account)).toMatchObject({ status: 200 });
    await openSettings(page);
    await page.getByRole("button", { name: "App previews", exact: true }).click();
    const card = page.getByRole("group", { name: "Cloud computer" });
    for (const part of ["Board", "Sync", "Report"]) {
      await card.getByRole("button", { name: `${part} · Running` }).waitFor();
    }
    await card.getByRole("button", { name: "collects good ideas" }).click();
    await page.getByRole("menuitem", { name: "Stop preview" }).click();
    await card.getByRole("button", { name: "collects good ideas" }).waitFor({ state: "detached" });
  },
);

threadJourney(
  "what an app is made of shows beside its page, with the runs and the logs of its processes",
  async ({ page, account, expect }) => {
    const { run, write } = await startApp(page, account);
    await appLink(page).click();
    const field = page.frameLocator("iframe[title='App preview']").getByRole("textbox");
    await field.fill("Half an id");
    await button(page, "Manage").click();
    await button(page, "Contents").click();
    // Without the exact match, a name would also find groups that merely contain it.
    const card = (name: string) => page.getByRole("group", { name, exact: true });
    await card("Board").getByText("components/board").waitFor();
    await card("board").getByText("Always active").waitFor();

    const report = card("Report");
    await report.getByText("Weekdays at 8 AM").waitFor();
    await report.getByText("No runs yet").waitFor();
    await report.getByRole("img", { name: "This automation is on." }).waitFor();
    // The run is started over the API while the card says that there are none, so its success has
    // to reach the open page without a reload.
    expect(await run()).toMatchObject({ status: 200 });
    await report.getByRole("img", { name: "Success" }).waitFor();
    await report.getByRole("row", { name: "Manual" }).click();
    const lines = page.locator("[data-stream]");
    await expect.poll(() => lines.count()).toBe(3);

    await tabNamed(page, "collects good ideas").click();
    await button(page, "Preview").click();
    expect(await field.inputValue()).toBe("Half an id");
    await button(page, "Manage").click();
    await card("Sync").getByRole("button", { name: "View logs" }).click();
    // The contents of a tab can stay in the page, marked as hidden, while another tab shows.
    // Leaving those out keeps the lines of another log from being counted here.
    const log = page.locator("[data-tab-content]:not([aria-hidden=true]) [data-app-logs]");
    const synced = log.locator("[data-stream]");
    // Counting starts at 0, so this waits for the third line, which gives the search below
    // something to find.
    await synced.nth(2).waitFor();
    const first = await synced.first().textContent();
    await page.keyboard.press("Control+f");
    await page.keyboard.type("synced 2");
    // The words typed would also fit a line such as "Synced 20 times.", so the active match is
    // checked against the full sentence.
    await log.locator("[data-find-match=active]", { hasText: "Synced 2 times." }).waitFor();
    await page.keyboard.press("Escape");

    // Nothing is missing of what came while another tab showed.
    await tabNamed(page, "collects good ideas").click();
    await tabNamed(page, "collects good ideas · Logs").click();
    // The number is taken on return and has to grow, while the first line must be the one from
    // before: the log goes on, and its beginning is still there.
    const count = await synced.count();
    await expect.poll(() => synced.count()).toBeGreaterThan(count);
    expect(await synced.first().textContent()).toBe(first);
    // The lines go below the title.
    await page.setViewportSize({ width: 1280, height: 160 });
    // A trial click makes all the checks of a click without pressing. It fails if something else
    // covers the heading, as lines running over it would in a window only 160 pixels high.
    await log.getByRole("heading").click({ trial: true });

    await page.setViewportSize({ width: 1280, height: 720 });
    await tabNamed(page, "collects good ideas").click();
    await write("tovane.config.ts", withWebhook);
    await report.getByRole("button", { name: "Copy URL" }).click();
    await report.getByRole("button", { name: "Copied" }).waitFor();
    // What can't be read leaves nothing to preview.
    await write("tovane.config.ts", "export default {");
    await page.getByRole("status", { name: "tovane.config.ts has an error" }).waitFor();
    // The count is read at once and doesn't wait, so the error has to be on the page first.
    expect(await button(page, "Preview").count()).toBe(0);
  },
);

threadJourney(
  "the tab of an app leads through all its sample states, and back to the app as it was left",
  async ({ page, account, expect }) => {
    await startApp(page, account);
    await appLink(page).click();
    const field = page.frameLocator("iframe[title='App preview']").getByRole("textbox");
    await field.fill("Half an id");

    // The listeners are added after the app has been opened, so what they collect belongs to the
    // walk through the states: errors written to the console as well as uncaught ones.
    const errors: string[] = [];
    page.on("console", (message) => message.type() === "error" && errors.push(message.text()));
    page.on("pageerror", ({ message }) => errors.push(message));
    const samples = page.getByRole("group", { name: "Sample states" });
    const state = samples.getByRole("button", { name: "Sample state" });
    const seen: string[] = [];
    // The walk has to press Next before it looks at the label, because it ends on the label for
    // real data, where the app is already before the first press.
    do {
      await button(page, "Next").click();
      seen.push((await state.textContent()) ?? "");
      // In this state the start button must do no more than say what it would do, as a sample has
      // no real preview to start.
      if (seen.at(-1)?.includes("Preview stopped")) {
        await button(page, "Start preview").click();
        await samples.getByText("Simulated: Start draft preview").waitFor();
      }
    } while (!seen.at(-1)?.includes("Real data"));
    // The label for real data is collected too, so 28 different labels are 27 sample states and
    // the way back. A label seen twice counts once.
    expect(new Set(seen).size).toBe(28);
    expect(await field.inputValue()).toBe("Half an id");
    expect(errors).toEqual([]);
  },
);
