/*
 * Checks the sections against a runtime made up for the test, from their labels to the call that
 * ends a tab.
 */
import { expect, test, vi } from "vitest";
import { testRuntime } from "#shared/runtime/testing.ts";
import { deviceSections } from "./device-sections.ts";

test("names what runs on the device, and offers to end what can be ended", () => {
  const runtime = testRuntime({
    accountGate: { deviceSpaceLabels: new Map([["page", "Home"]]) },
    currentDeviceState: {
      terminals: [],
      desktops: [{ sessionId: "main", username: "anna", canClose: false }],
      liveBrowserTabs: [
        { browserTabId: "page", url: "https://a.test/b" },
        { browserTabId: "odd", url: "no address" },
        { browserTabId: "blank" },
      ],
    },
  });
  // `terminals` is empty and its section is left out, so desktops come first and `others` must be
  // empty.
  const [desktops, tabs, ...others] = deviceSections(runtime);

  expect(others).toEqual([]);
  expect(desktops?.items).toMatchObject([{ label: "Desktop", sublabel: "anna", actions: [] }]);
  expect(tabs?.items).toMatchObject([
    { label: "a.test", sublabel: "https://a.test/b (Home)" },
    { label: "no address" },
    { label: "New tab", sublabel: "" },
  ]);

  const kill = vi.spyOn(runtime.computerSettings.actions, "killBrowserTab");
  // The second tab has an address that can't be parsed. It must still be possible to end it, by
  // its id.
  tabs?.items[1]?.actions?.[0]?.onSelect();
  expect(kill).toHaveBeenCalledWith("odd");
});
