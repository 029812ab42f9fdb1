import { observable } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import { testRuntime } from "../../testing.ts";
import { FormFilling } from "./form-filling.ts";

test("a key that finds the list closed still reaches the page", () => {
  const pressKey = vi.fn();
  const browser = {
    viewTabs: observable.map(),
    subscribeToAllTabMessages: () => () => {},
    pressKey,
  };
  const runtime = testRuntime({ browser, session: {}, panes: { shownPageTabs: [] } });
  const filling = new FormFilling(runtime);
  onTestFinished(() => filling.close());
  filling.list.pressKey("t", "Enter");
  expect(pressKey).toHaveBeenCalledWith("t", "Enter");
});
