// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { getPanelContent } from "../../overlay/panel-content.ts";
import "../../overlay/register-contents.ts";
import { panelSamples } from "./panel-samples.ts";

test("every panel has a sample", () => {
  // A key for which getPanelContent finds nothing is dropped and needs no sample, while a sample
  // under a key without a content fails too.
  const registered = Object.values(PanelContentKey).filter((key) => getPanelContent(key));
  expect(Object.keys(panelSamples).sort()).toEqual(registered.sort());
});
