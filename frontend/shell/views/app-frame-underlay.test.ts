// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { frameColors } from "#shared/theme/theme-mode.ts";
import { servingShell } from "../testing.ts";
import { toOpaqueHex } from "./app-frame-underlay.ts";

test.each([
  ["#0d0d0d", "#0D0D0D"],
  [" #1a2 ", "#11AA22"],
  ["rgb(13, 17, 23)", "#0D1117"],
  ["RGBA( 300 ,17,23 , 0.5 )", "#FF1117"],
  ["rgb(1,2,3,1.2.3)", "#010203"],
  ["rgba(1, 2, 3, .0)", null],
  ["rgb(1%, 2%, 3%)", null],
  ["#11223344", null],
  ["transparent", null],
  ["", null],
  [undefined, null],
])("%s is %s behind a view", (color, opaque) => {
  expect(toOpaqueHex(color)).toBe(opaque);
});

test("the frame's colour is the last full one that a page has named", async () => {
  const { shell, openWindow } = servingShell();
  const { appFrameUnderlay } = shell;
  expect(appFrameUnderlay.getAppFrameUnderlayOpaque()).toBe("#FF141414");

  const { tovane, transport } = await openWindow();
  tovane.shell.setAppFrameUnderlay(frameColors.light);
  tovane.shell.setAppFrameUnderlay("rgba(0, 0, 0, 0)");
  transport.message("shell:setAppFrameUnderlay");
  expect(appFrameUnderlay.getAppFrameUnderlayOpaque()).toBe("#FFE1E1E1");
  expect(appFrameUnderlay.getAppFrameUnderlayCssHex()).toBe("#E1E1E1");
});
