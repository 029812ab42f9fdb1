// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { AmbientAction, AmbientSnapshot } from "#shared/types/ambient.ts";
import type { AmbientPageBridge } from "#shared/types/ambient-page.ts";
import { installAmbientBridge } from "../bridge/ambient-bridge.ts";
import { argumentsOf, printedLines, servingShell, settle } from "../testing.ts";
import { AmbientAssistant } from "./ambient-assistant.ts";
import { pointerForAmbientHit } from "./ambient-window.ts";

const snapshotOf = (threadTitle: string, rest: Partial<AmbientSnapshot> = {}) =>
  ({ mode: "idle", threadTitle, ...rest }) as AmbientSnapshot;

/** Two of the program's windows, of which the second was used last, and the assistant's. */
async function startAssistant() {
  const { host, shell, openWindow } = servingShell();
  shell.ambient = new AmbientAssistant(shell);
  const openPage = async (name: string) => {
    const { window, tovane } = await openWindow();
    window.show();
    const heard: unknown[] = [];
    tovane.ambient.onAction((action: AmbientAction) => heard.push(action.type));
    tovane.ambient.onVoiceKey(({ type }) => heard.push(type));
    tovane.ambient.pushSnapshot(snapshotOf(name));
    return { window, bridge: tovane.ambient, heard, menu: tovane.menu };
  };
  const first = await openPage("first");
  const second = await openPage("second");
  await settle();
  const find = () => host.windows.all().find(({ page }) => page.role === "ambient");
  const window = find();
  if (!window) throw new Error("The assistant has no window.");
  const shown: string[] = [];
  const load = () => {
    const exposed: { ambient?: AmbientPageBridge } = {};
    installAmbientBridge({
      transport: host.transportOf(window.page),
      expose: (name, value) => Object.assign(exposed, { [name]: value }),
    });
    exposed.ambient?.onSnapshot(({ threadTitle }) => void shown.push(threadTitle));
    exposed.ambient?.onHotkey((kind) => void shown.push(kind));
    return exposed.ambient as AmbientPageBridge;
  };
  const page = load();
  // Its bridge runs before all scripts of a new document.
  window.page.on("dom-ready", load);
  const press = (keycode: number, name = "keydown") =>
    (host.system.keyHook.uIOhook as unknown as NodeJS.EventEmitter).emit(name, { keycode });
  return { host, shell, first, second, window, find, page, shown, press };
}

test("the window used last is shown and asked, but for one that still listens", async () => {
  const { host, first, second, window, find, page, shown, press } = await startAssistant();
  const { CtrlRight } = host.system.keyHook.UiohookKey;
  expect(window.isVisible()).toBe(true);
  host.fire(window.page, "did-finish-load");
  expect(shown).toEqual(["second"]);

  page.action({ type: "newThread" });
  press(CtrlRight);
  second.bridge.setRecording(true);
  first.window.focus();
  first.bridge.pushSnapshot(snapshotOf("first, later"));
  press(CtrlRight, "keyup");
  expect(second.heard).toEqual(["newThread", "down", "up"]);
  expect(shown.at(-1)).toBe("second");

  second.bridge.setRecording(false);
  expect(shown.at(-1)).toBe("first, later");
  page.action({ type: "cancel" });
  press(CtrlRight);
  expect(first.heard).toEqual(["cancel", "down"]);
  first.menu.setLoggedIn?.(false);
  first.bridge.pushSnapshot(snapshotOf("nobody"));
  expect(shown.at(-1)).toBe("second");
  second.window.close();
  expect(find()).toBeUndefined();
  first.menu.setLoggedIn?.(true);
  expect(find()).toBeDefined();
});

test("what is typed after the shortcut waits for the text box, and then for who was there before", async () => {
  const { host, first, window, page } = await startAssistant();
  const [[, press] = []] = argumentsOf(host, "registerShortcut") as [string, () => Promise<void>][];
  const steps: string[] = [];
  const pressShortcut = async () => {
    await press?.();
    steps.push(window.isFocused() ? "here" : "elsewhere");
  };
  let isAnswered = false;
  page.onHotkey(() => {
    isAnswered = true;
  });
  first.window.focus();
  const opening = pressShortcut();
  await settle();
  expect([isAnswered, steps]).toEqual([true, []]);
  page.action({ type: "enterText" });
  await opening;
  const closing = pressShortcut();
  page.action({ type: "dismiss" });
  await closing;
  expect(steps).toEqual(["here", "elsewhere"]);

  page.action({ type: "enterText" });
  first.bridge.pushSnapshot(snapshotOf("types", { showComposer: true }));
  first.bridge.pushSnapshot(snapshotOf("works", { showComposer: false }));
  expect(window.isFocused()).toBe(false);
});

test("pages that are gone come back as they were, and hear what the user has done meanwhile", async () => {
  const { host, page, second, window, shown } = await startAssistant();
  const warnings = printedLines();
  host.fire(second.window.page, "did-navigate", "http://localhost/", 200, "OK");
  page.action({ type: "composerDraft", text: "still typing" });
  page.action({ type: "submit", text: "still typing" });
  const acts = () => argumentsOf(host, "send").filter(([channel]) => channel === "ambient:action");
  expect(acts()).toEqual([]);
  host.fire(window.page, "render-process-gone", { reason: "killed", exitCode: 9 });
  const [[, press] = []] = argumentsOf(host, "registerShortcut") as [string, () => unknown][];
  press?.();
  second.bridge.pushSnapshot(snapshotOf("meanwhile"));
  expect(acts()).toMatchObject([
    ["ambient:action", { type: "composerDraft" }],
    ["ambient:action", { type: "submit" }],
  ]);
  expect(argumentsOf(host, "setPieces").at(-1)).toEqual([[]]);
  host.clock.advance(400);
  await settle();
  expect(window.page.getURL()).toMatch(/\/ambient\/index\.html$/);
  expect(shown.slice(-2)).toEqual(["meanwhile", "toggleText"]);
  expect(warnings).toEqual(["[ambient] retrying load after render-process-gone (1/8)"]);
});

test("nothing of it outlives the other windows", async () => {
  const { host, first, second, find, press } = await startAssistant();
  first.window.close();
  expect(find()).toBeDefined();
  second.window.close();
  expect(find()).toBeUndefined();
  expect(argumentsOf(host, "unregisterShortcut")).toEqual([["Alt+T"]]);
  press(host.system.keyHook.UiohookKey.CtrlRight);
  expect(second.heard).toEqual([]);
});

test.each([
  [false, true, { ignoreMouse: true, focusable: false }],
  [true, false, { ignoreMouse: false, focusable: false }],
  [true, true, { ignoreMouse: false, focusable: true }],
])("over a piece %s, over the text box %s", (overChrome, focusable, pointer) => {
  expect(pointerForAmbientHit({ overChrome, focusable })).toEqual(pointer);
});
