/*
 * Opens an app on a made-up drive item and checks how a missing or broken configuration makes its
 * way from the row, through the request that it may set off, to the issue and isWithoutPage.
 */
import { expect, test, vi } from "vitest";
import { openTestApp } from "./testing.ts";

const noConfig = { app_config: null };

test("a missing configuration is asked for once, and the answer says what is wrong", async () => {
  const { app, post } = openTestApp({ item: noConfig });
  post.mockResolvedValue({ ok: false, reason: "missing-or-invalid" });
  expect(app.data.configState).toBe("repairing");
  expect(app.isWithoutPage).toBe(false);
  await vi.waitFor(() => expect(app.data.configState).toBe("missing-or-invalid"));
  expect([app.isWithoutPage, app.issue?.title]).toEqual([true, "tovane.config.ts has an error"]);
  // Comparing the whole list of calls proves that there was one request: hasAskedForConfig keeps
  // later rows from asking again.
  expect(post.mock.calls).toEqual([[`/apps/${app.appId}/sync-config`]]);
});

test("a configuration that could not be read is asked for again by a press", async () => {
  const { app, post } = openTestApp({ item: noConfig });
  post.mockResolvedValue({ ok: false, reason: "error" });
  await vi.waitFor(() =>
    expect(app.issue).toMatchObject({ description: "Could not read the app config. Try again." }),
  );
  if (app.issue?.kind === "simple") app.issue.actions[0]?.handler();
  // The arriving row makes the first call. hasAskedForConfig bars only rows from asking again, so
  // the press can make the second.
  await vi.waitFor(() => expect(post).toHaveBeenCalledTimes(2));
});

test("an app without a checkout asks nobody, and offers another computer", () => {
  const { app, post } = openTestApp({ item: { ...noConfig, checkout_computer_id: null } });
  expect([app.data.configState, post.mock.calls.length]).toEqual(["no-checkout", 0]);
  expect(app.issue).toMatchObject({ title: "No computer selected", showComputerPicker: true });
  expect(app.isWithoutPage).toBe(false);
});

test("a configuration that breaks leaves nothing to try until it is mended", () => {
  const { app, tellItem } = openTestApp();
  const seen = [app.isWithoutPage];
  tellItem({ app_config_error: "Unexpected token" });
  seen.push(app.isWithoutPage);
  // Each row replaces the last one whole, so one without app_config_error clears the error.
  tellItem({});
  expect([...seen, app.isWithoutPage]).toEqual([false, true, false]);
});
