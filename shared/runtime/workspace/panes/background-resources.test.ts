import { expect, test } from "vitest";
import { deterministicUuid } from "../../../sync/deterministic-uuid.ts";
import { memoryStorage } from "../../testing.ts";
import { listBackgroundResources, paneBackgroundResources } from "./background-resources.ts";
import { startPanes } from "./testing.ts";

const shell = (id: string, computerId = "here") => ({
  id,
  computer_id: computerId,
  cwd: "/srv",
  shell: "zsh",
});

const page = (id: string, windowId = "w") => ({
  id,
  computer_id: "here",
  session_id: "s",
  window_id: deterministicUuid("s", windowId),
  index: null,
  active: null,
  url: "https://a.test/",
  title: "",
  favicon_url: null,
});

test("a window can go back to what runs here without a tab, and leaves that of other windows alone", () => {
  const { runtime, panes } = startPanes(memoryStorage(), {
    computer: { deviceComputerId: "here" },
    computerSettings: {
      computerLabelMap: new Map([["away", "Office"]]),
      terminalSessions: [shell("shown"), shell("hidden"), shell("far", "away")],
      browserTabs: [page("open"), page("left"), page("closing"), page("other", "x")],
    },
  });
  Object.assign(runtime, { windowId: "w" });
  panes.navigation.openBackgroundResource("shown");
  panes.navigation.openBackgroundResource("open");
  runtime.browser.closedTabIds.add("closing");
  const all = listBackgroundResources(runtime);
  expect(all.map(({ subtitle }) => subtitle)).toEqual([
    "zsh · /srv",
    "zsh · /srv",
    "zsh · /srv · Office",
    "https://a.test/",
    "https://a.test/",
    "https://a.test/",
  ]);
  expect(paneBackgroundResources(all)).toMatchObject([
    { resourceId: "hidden", title: "Terminal · zsh", subtitle: "Terminal" },
    { resourceId: "left", title: "https://a.test/", icon: { kind: "favicon" } },
  ]);
});
