/*
 * Puts a cloud computer through the troubles between page and service: an answer that gets lost, a
 * wake that fails, and a repair that is clicked twice. Each must leave one computer in a clear
 * state, which is read from the status on its card. The card is found by a part of its name, so a
 * second "Cloud computer" would make the locator ambiguous and fail the journey.
 */
import type { Route } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import { openSettings } from "../../helpers/page/settings-page.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import { journey } from "../journey.ts";

journey(
  "a lost answer makes one computer, a failed wake leaves it as before, and two clicks repair it once",
  async ({ page, ownService, expect }) => {
    const { url } = ownService;
    await signIn(page, { url });
    await openSettings(page);
    const button = (name: string) => page.getByRole("button", { name, exact: true });
    const item = (name: string) => page.getByRole("menuitem", { name });
    const card = page.getByRole("group", { name: "Cloud computer" });
    const shows = (state: string) => card.getByRole("status").getByText(state).waitFor();

    const loseAnswer = async (route: Route) => {
      // The request reaches the service and is carried out there; only the page never learns of
      // it.
      await route.fetch();
      await route.abort();
    };
    await page.route("**/computers/create", loseAnswer, { times: 1 });
    await button("Add computer").click();
    await item("Create cloud computer").click();
    await button("Create").click();
    await page.getByText("Cloud computer created").waitFor();
    await shows("Online");
    await card.getByRole("button", { name: "Stop" }).click();
    await page
      .getByRole("dialog", { name: "Stop computer" })
      .getByRole("button", { name: "Stop" })
      .click();
    await shows("Stopping");
    await shows("Stopped");

    // The half second before the failure leaves time to see "Waking". Only one request fails, so
    // the second wake goes through.
    const failure = { method: "POST", path: "/spaces/*", status: 500, delayMs: 500, times: 1 };
    await ask(url, "POST /dev/faults", failure);
    await card.getByRole("button", { name: "Wake" }).click();
    await shows("Waking");
    await page.getByText("Couldn't wake Cloud computer: This failure was asked for.").waitFor();
    await shows("Stopped");
    await card.getByRole("button", { name: "Wake" }).click();
    await shows("Online");

    const repairs: string[] = [];
    // Only requests for a repair are kept, so a double click that sent two would show as two
    // entries.
    page.on("request", (request) => {
      if (request.url().endsWith("/repair")) repairs.push(request.method());
    });
    await card.getByRole("button", { name: "More" }).click();
    await item("Repair computer").click();
    await button("Repair").dblclick();
    await shows("Repairing");
    await page.getByText("Cloud computer repaired").waitFor();
    await shows("Online");
    expect(repairs).toEqual(["POST"]);
  },
);
