import type { Page } from "playwright-core";
import { signIn } from "../../helpers/page/sign-in.ts";
import { send } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

journey.override({ gallerySections: ["Browser"] });

async function openBrowsers(page: Page) {
  await page.goto("/ref/settings/browsers");
  const section = page.getByRole("region", { name: "Browsers", exact: true });
  const row = (name: string | RegExp) => section.getByRole("button", { name });
  const choose = async (rowName: string, entry: string) => {
    await row(rowName).click();
    await page.getByRole("menuitem", { name: entry }).click();
  };
  return { section, row, choose, tabs: row(/^Page \d+$/) };
}

journey(
  "the session of a cloud browser shows its tabs until it is ended, on every device",
  async ({ context, page, otherPage, expect }) => {
    const { email } = await signIn(page);
    await send(page, "[mock:cloud-browser,23]");
    await page.getByText("The cloud browser is open.").waitFor();
    await signIn(otherPage, { email });
    const [here, there] = [await openBrowsers(page), await openBrowsers(otherPage)];
    await here.row("Show 10 more · 13 hidden").waitFor();
    await there.row("Window 1 · Page 1").waitFor();
    expect([await here.tabs.count(), await there.tabs.count()]).toEqual([10, 10]);

    const opening = context.waitForEvent("page");
    await here.choose("Page 7", "Open tab");
    expect((await opening).url()).toMatch(/\?page=7$/);

    const route = "**/browsers/sessions/*";
    await page.route(route, (request) => request.fulfill({ status: 500 }));
    await here.choose("Session", "End session");
    await page.getByText("Failed to end session").waitFor();
    await here.row("Show 10 more · 13 hidden").click();
    await expect.poll(() => here.tabs.count()).toBe(20);

    await page.unroute(route);
    await here.choose("Session", "End session");
    for (const { row, section } of [here, there]) {
      await row("Session").waitFor({ state: "detached" });
      expect(await section.getByRole("button").allInnerTexts()).toEqual([
        expect.stringContaining("Research"),
      ]);
    }
    await here.row("Research").and(page.locator(":focus")).waitFor();

    await here.choose("Research", "Delete profile");
    await page.getByRole("dialog").getByRole("button", { name: "Delete" }).click();
    await there.section.getByText("This space doesn't have cloud browsers.").waitFor();
  },
);

journey("today's browsing history is cleared from midnight on", async ({ gallery, expect }) => {
  const now = new Date(2026, 4, 12, 0, 10);
  await gallery.clock.setFixedTime(now);
  const settings = gallery.getByRole("region", { name: "Browser", exact: true });
  const views = settings.getByRole("region");
  expect(await views.evaluateAll((all) => all.map(({ ariaLabel }) => ariaLabel))).toEqual([
    "Default browser",
    "Auto fill",
    "Ad blocker",
    "History",
    "Import data",
  ]);

  await settings.getByRole("button", { name: "Clear browsing data" }).click();
  await gallery.getByRole("menuitem", { name: "Today" }).click();
  await gallery.getByText('Delete all browsing history from "Today"?').waitFor();
  const log = gallery.locator("[role=log]");
  expect(await log.innerText()).not.toContain("clear history");
  await gallery.getByRole("button", { name: "Clear history" }).click();
  await gallery.getByText("History cleared").waitFor();
  const [midnight, moment] = [new Date(2026, 4, 12), now].map((time) =>
    time.toLocaleString("en-US"),
  );
  expect(await log.innerText()).toContain(`clear history: ${midnight} to ${moment}`);
});
