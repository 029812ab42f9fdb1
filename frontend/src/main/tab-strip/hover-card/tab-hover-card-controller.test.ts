// @vitest-environment happy-dom
import { observable, runInAction } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import { createInlineOverlayBridge } from "#shared/runtime/ground/overlay/inline-overlay-bridge.ts";
import { OverlayClient } from "#shared/runtime/ground/overlay/overlay-client.ts";
import { OpenPanels } from "../../../overlay/open-panels.ts";
import "../../../overlay/register-contents.ts";
import { TabHoverCardController } from "./tab-hover-card-controller.ts";

test("an open card changes with what its chip tells, and never by itself", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { shell, host } = createInlineOverlayBridge();
  onTestFinished(new OpenPanels(host).connect());
  const client = new OverlayClient(shell);
  // The controller asks this once its show delay is over; the fixed answer lets the card open
  // without a real pointer.
  vi.spyOn(client, "canOpenTooltip").mockReturnValue(true);
  const updatePanel = vi.spyOn(client, "updatePanel");
  const title = observable.box("Blue");
  const chip = document.body.appendChild(document.createElement("div"));
  onTestFinished(() => chip.remove());
  const controller = new TabHoverCardController(client, () => {});
  onTestFinished(controller.start());

  controller.show(chip, () => ({ title: title.get(), isPinned: false }));
  // Runs out the show delay, so the card is open before the title changes.
  vi.runAllTimers();
  runInAction(() => title.set("Red"));
  // Opening goes through `openPanel`, so the one call listed here is the answer to the new title.
  // The match compares the list's length too: a card that updated itself would add a call and
  // fail.
  expect(updatePanel.mock.calls).toMatchObject([[{ contentProps: { title: "Red" } }]]);
});
