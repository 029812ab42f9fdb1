import { ask } from "#platform/service/test-requests.ts";
import { journey } from "./journey.ts";
import { openSettings } from "./settings-page.ts";
import { openMainThread, send } from "./thread-pane.ts";

journey(
  "an app that the agent has made runs, and ends from the card of its computer",
  { timeout: 120_000 },
  async ({ page, expect }) => {
    const { url, sessionToken, spaceId } = await openMainThread(page);
    await send(page, "Create an app for me that collects good ideas");
    const link = page.getByRole("link", { name: "collects good ideas" });
    const [, appId] = /app\/(.*)/.exec((await link.getAttribute("href")) ?? "") ?? [];
    const { token } = (await ask(url, "GET /auth/token", null, sessionToken)).body;
    const startApp = `POST /spaces/${spaceId}/apps/${appId}/start`;
    expect(await ask(url, startApp, null, token)).toMatchObject({ status: 200 });

    await openSettings(page);
    await page.getByRole("button", { name: "App previews", exact: true }).click();
    const card = page.getByRole("group", { name: "Cloud computer" });
    for (const part of ["Board", "Sync", "Report"]) {
      await card.getByRole("button", { name: `${part} Running` }).waitFor();
    }
    await card.getByRole("button", { name: "collects good ideas" }).click();
    await page.getByRole("menuitem", { name: "Stop preview" }).click();
    await card.getByRole("button", { name: "collects good ideas" }).waitFor({ state: "detached" });
  },
);
