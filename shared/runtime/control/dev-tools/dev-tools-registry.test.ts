import { expect, test, vi } from "vitest";
import { testRuntime } from "../../testing.ts";
import type { DevToolsContext } from "./dev-tools-registry.ts";

const context = (title: string, active = false, onPress = () => {}): DevToolsContext => ({
  title,
  sections: [
    { id: "s", title: "S", items: [{ id: "i", label: "I", kind: "toggle", active, onPress }] },
  ],
});

function withTwoTabs() {
  const panes = {
    chat: { tab: { id: "chat" }, focused: false },
    activePane: { activeTab: { id: "work" } },
  };
  return { panes, devTools: testRuntime({ panes: panes as never }).devTools };
}

test("shows the latest registration of the tab that the user looks at", () => {
  const { devTools, panes } = withTwoTabs();
  const title = () => devTools.activeContext?.title;
  const [first, second] = [{}, {}];

  devTools.register("chat", first, context("chat"));
  expect(title()).toBe("chat");
  devTools.register("work", first, context("old"));
  devTools.register("work", second, context("new"));
  expect(title()).toBe("new");
  devTools.unregister("work", second);
  expect(title()).toBe("old");
  panes.chat.focused = true;
  expect(title()).toBe("chat");
});

test("keeps callbacks to itself and runs them when asked", () => {
  const { devTools } = withTwoTabs();
  const onPress = vi.fn();
  devTools.register("chat", {}, context("chat", true, onPress));
  expect(devTools.hasActiveToggle).toBe(true);
  expect(devTools.activeContextData?.sections[0]?.items[0]).not.toHaveProperty("onPress");
  devTools.press("s", "missing");
  devTools.press("s", "i");
  expect(onPress).toHaveBeenCalledTimes(1);
});
