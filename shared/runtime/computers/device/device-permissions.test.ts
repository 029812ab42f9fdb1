// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { testDevice } from "./testing.ts";

test("what is not granted is asked for, and what is granted can be taken back", async () => {
  const { computer, daemon } = testDevice(() => ({}));
  computer.init();
  const { permissions } = computer;
  const answerWith = (accessibility: boolean) => ({
    result: { accessibility, screenRecording: false },
  });
  daemon.answers["desktop.checkPermissions"] = answerWith(false);
  daemon.answers["desktop.requestPermissions"] = answerWith(true);

  await permissions.refresh();
  await permissions.open("accessibility");
  expect([permissions.accessibility, permissions.screenRecording]).toEqual([true, false]);
  await permissions.open("accessibility");
  daemon.answers["desktop.requestPermissions"] = { error: "gone" };
  await permissions.open("screen");
  const calls = daemon.calls.filter(({ method }) => method.startsWith("desktop."));
  expect(calls.map(({ method, params }) => [method, params])).toEqual([
    ["desktop.checkPermissions", {}],
    ["desktop.requestPermissions", { target: "accessibility" }],
    ["desktop.openAccessibilitySettings", {}],
    ["desktop.requestPermissions", { target: "screen" }],
  ]);
  expect(permissions.accessibility).toBe(true);
});
