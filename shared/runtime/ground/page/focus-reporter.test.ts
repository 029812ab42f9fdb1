import { observable, runInAction } from "mobx";
import { expect, test } from "vitest";
import type { RendererFocusState } from "../../../types/focus.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { FocusReporter } from "./focus-reporter.ts";

test("the shell hears of each change that concerns the keyboard, and of no other", () => {
  const pane = observable({ activeTab: null as object | null });
  const shownPageTabs = observable.array<object>();
  const told: RendererFocusState[] = [];
  const runtime = {
    panes: { activePane: pane, all: [pane], shownPageTabs },
  } as unknown as AppRuntime;
  const stop = new FocusReporter(runtime, { reportState: (state) => told.push(state) }).start();
  const show = (activeTab: object | null) => runInAction(() => Object.assign(pane, { activeTab }));
  show({ type: "app", id: "board", viewMode: "preview", title: "Board" });
  show({ type: "app", id: "board", viewMode: "preview", title: "Board (1)" });
  show({ type: "app", id: "board", viewMode: "manage" });
  show({ type: "browser", id: "tab", browserTabId: "site", addressBarFocused: true });
  runInAction(() => shownPageTabs.push({ browserTabId: "site" }));
  stop();
  show(null);

  const unseen = { visibleBrowserTabIds: [], visibleAppPreviewIds: [] };
  const nothing = { browserTabId: null, previewId: null, omniboxFocused: false, ...unseen };
  const site = { ...nothing, activeTabKind: "browser", browserTabId: "site", omniboxFocused: true };
  expect(told).toEqual([
    { ...nothing, activeTabKind: null },
    { ...nothing, activeTabKind: "app", previewId: "board", visibleAppPreviewIds: ["board"] },
    { ...nothing, activeTabKind: "app" },
    site,
    { ...site, visibleBrowserTabIds: ["site"] },
  ]);
});
