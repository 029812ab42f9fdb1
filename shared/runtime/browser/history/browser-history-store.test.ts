import { autorun } from "mobx";
import { expect, onTestFinished, test } from "vitest";
import { until } from "#platform/sync-engine/testing.ts";
import { startConversation } from "../../../../tests/helpers/thread-device.ts";
import { BrowserHistoryStore } from "./browser-history-store.ts";

/** Devices of one user, on which somebody looks at the history. */
async function startDevices() {
  const { openDevice } = await startConversation();
  const open = async () => {
    const { runtime } = await openDevice();
    const { db } = runtime;
    const history = new BrowserHistoryStore(runtime);
    const stop = autorun(() => [history.recentRows, history.totalUrlCount, history.flatItems]);
    history.enterHistoryPage();
    onTestFinished(() => {
      stop();
      history.close();
    });
    const visit = (url: string, title = "", more = {}) =>
      history.recordVisit({ url, title, transition: "link", ...more });
    const titles = () => history.filteredUrls.map(({ title }) => title);
    return { db, history, runtime, titles, visit };
  };
  return { open };
}

test("what is visited without the service is on all devices once it answers, and counted once", async () => {
  const { open } = await startDevices();
  const [here, there] = [await open(), await open()];
  await Promise.all([here.db.disconnect(), there.db.disconnect()]);
  for (const device of [here, there]) {
    await device.visit("https://a.example/", "A", { transition: "typed" });
    await device.visit("https://a.example/");
    await device.visit("about:blank", "Nothing");
  }
  await until(() => here.titles().length === 1);
  await Promise.all([here.db.connect(), there.db.connect()]);
  for (const { history } of [here, there]) {
    await until(() => history.recentUrls.length === 1 && history.recentUrls[0]?.visit_count === 4);
    expect(history.recentUrls).toMatchObject([{ title: "A", typed_count: 2 }]);
  }

  await here.history.deleteUrl(here.history.recentUrls[0]?.id ?? "");
  await until(() => there.history.recentRows.length === 0);
});

test("clears a time at the service, and says why when that can't be reached", async () => {
  const { open } = await startDevices();
  const { db, history, runtime, titles, visit } = await open();
  await visit("https://a.example/", "A");
  await history.handleClearHistory("hour");
  await until(() => titles().length === 0 && history.totalUrlCount === 0);

  await visit("https://a.example/", "A");
  await until(() => titles().length === 1);
  await db.disconnect();
  Object.assign(runtime, { fetch: async () => Promise.reject(new TypeError("Failed to fetch")) });
  await expect(history.handleClearHistory("all")).rejects.toThrow();
  expect(titles()).toEqual(["A"]);
}, 30_000);

test("only what the search shows can be selected, also while its rows are on their way", async () => {
  const { open } = await startDevices();
  const { history, titles, visit } = await open();
  for (const name of ["Trains", "Rain", "Sun", "Wind"]) await visit(`https://${name}.test/`, name);
  await until(() => titles().length === 4);
  expect(history.flatItems).toMatchObject([
    { kind: "header", label: "Today" },
    { first: true, last: false },
    { first: false },
    { first: false },
    { last: true },
  ]);
  history.toggleSelectAll();
  history.setSearchQuery(" rain ");
  expect([titles(), history.selectedCount]).toEqual([["Rain", "Trains"], 2]);
  expect([history.allVisibleSelected, history.selectButtonLabel]).toEqual([true, "Deselect all"]);
  await history.handleDeleteSelected();
  history.setSearchQuery("");
  await until(() => titles().join() === "Wind,Sun");
  expect(history.selectedCount).toBe(0);
});

test("offers the page that is meant, and what was typed before what was seen", async () => {
  const { open } = await startDevices();
  const { history, visit } = await open();
  await visit("https://weather.test/", "Tomorrow");
  await visit("https://news.test/weather", "News");
  await visit("https://www.weather-map.test/", "Map", { transition: "typed" });
  const offered = () => history.suggest("weather").map(({ title }) => title);
  await until(() => offered().length === 3);
  expect(offered()).toEqual(["Map", "Tomorrow", "News"]);
});

test("who looks at the proposals gets a page that has just been visited", async () => {
  const { open } = await startDevices();
  const { history, visit } = await open();
  let offered: (string | null)[] = [];
  const stop = autorun(() => {
    offered = history.suggest("weather").map(({ title }) => title);
  });
  onTestFinished(stop);
  await visit("https://weather.test/", "Tomorrow");
  await until(() => offered.join() === "Tomorrow");
  await visit("https://weather.test/map", "Map");
  await until(() => offered.length === 2);
});
