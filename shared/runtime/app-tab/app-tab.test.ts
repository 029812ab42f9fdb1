/*
 * Checks that a tab keeps its open app when only name and icon change, and replaces it when the id
 * does.
 */
import { expect, test } from "vitest";
import { testRuntime } from "../testing.ts";
import { AppTab } from "./app-tab.ts";
import { OpenApp } from "./open-app.ts";

const config = { type: "app", spaceId: "s", appId: "a", appName: "Ideas" } as const;

test("the open app goes on when it is opened again, and another one begins anew", () => {
  const runtime = testRuntime({ db: { watchQuery: () => () => {} } });
  const tab = new AppTab("t", { ...config, viewMode: "manage" }, runtime);
  tab.open(OpenApp);
  const { content } = tab;
  tab.setApp("a", "Good ideas", "icon.png");
  expect([tab.content, tab.title]).toEqual([content, "Good ideas"]);
  // No icon is given, and the one of the app before must not stay.
  tab.setApp("b", "Plans");
  expect(tab.content).not.toBe(content);
  expect([tab.content?.appId, tab.config]).toMatchObject([
    "b",
    { appId: "b", appName: "Plans", iconUrl: undefined, viewMode: undefined },
  ]);
  tab.dispose();
});
