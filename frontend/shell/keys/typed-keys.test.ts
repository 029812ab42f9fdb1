// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { TypedKey, View } from "#platform/desktop/contract.ts";
import type { MemoryHost } from "#platform/desktop/memory/host.ts";
import type { ForwardedShortcut } from "#shared/types/shell-shortcuts.ts";
import { argumentsOf, servingShell, settle } from "../testing.ts";

const released = { meta: false, control: false, alt: false, shift: false };
const letter = (key: string): TypedKey => ({ key, code: "", ...released });

/** A window with an app that has the keyboard. */
async function openWindow() {
  const { host, openWindow } = servingShell();
  const { shellWindow, window } = await openWindow();
  const { appTabs, typedKeys } = shellWindow;
  window.show();
  appTabs.createView({ tabId: "a" });
  const { page: app } = appTabs.views.get("a") as View;
  const stray = vi.spyOn(window, "takeStrayKeys");
  const typed = () =>
    argumentsOf(host, "typeAgain").map(([keys]) =>
      (keys as TypedKey[]).map(({ key }) => key).join(""),
    );
  return { host, client: window.page, app, typedKeys, stray, typed };
}

test("what three places have got is typed again in its order, however late they tell", async () => {
  const { client, app, typedKeys, stray, typed } = await openWindow();
  typedKeys.lend(app);
  typedKeys.keep(app, letter("a"));
  // Another document has come in the place of the first.
  typedKeys.ask(app);
  stray.mockResolvedValueOnce([letter("c")]);
  typedKeys.ask(client);
  typedKeys.keep(client, letter("d"));
  await settle();
  typedKeys.ask(client);
  expect(typed()).toEqual(["a"]);
  typedKeys.keep(app, letter("b"));
  typedKeys.noteLeft(app);
  for (let asked = 0; asked < 3; asked++) typedKeys.ask(client);
  expect(typed()).toEqual(["a", "b", "c", "d", ""]);
});

test("a view does not get back what is typed for the client by moving the keyboard among its frames", async () => {
  const { client, app, typedKeys, typed } = await openWindow();
  typedKeys.lend(app);
  typedKeys.keep(app, letter("a"));
  typedKeys.noteLeft(app);
  await settle();
  typedKeys.ask(app);
  expect(typed()).toEqual([]);
  typedKeys.noteLeft(app);
  typedKeys.ask(client);
  await settle();
  expect(typed()).toEqual(["a"]);
});

test("a client that is not ready gets chords, until a letter stands before them", async () => {
  const { client, app, typedKeys, typed } = await openWindow();
  typedKeys.lend(app);
  const zoom = { ...letter("="), control: true };
  for (const key of [zoom, letter("a"), zoom]) typedKeys.keep(app, key);
  typedKeys.noteLeft(app);
  await settle();
  for (let asked = 0; asked < 3; asked++) typedKeys.ask(client, false);
  expect(typed()).toEqual(["="]);
  typedKeys.ask(client);
  expect(typed()).toEqual(["=", "a"]);
});

test("a chord in a client that is losing the keyboard to a view waits for that", async () => {
  const { client, app, typedKeys, typed } = await openWindow();
  app.focus();
  typedKeys.keep(client, { ...letter("k"), control: true });
  typedKeys.ask(client, false);
  await settle();
  expect(typed()).toEqual([]);
  typedKeys.noteLeft(client);
  typedKeys.ask(app);
  await settle();
  expect(typed()).toEqual(["k"]);
});

test.each(["its next word", "a second"])(
  "a chord in the client waits for one that came from a view, until %s",
  async (end) => {
    const { host, client, app, typedKeys, typed } = await openWindow();
    typedKeys.lend(app);
    typedKeys.announce(app, letter("w") as ForwardedShortcut);
    typedKeys.noteLeft(app);
    typedKeys.keep(client, { ...letter("t"), control: true });
    typedKeys.ask(client, false);
    await settle();
    const sent = argumentsOf(host, "send").length;
    typedKeys.sendShortcut({ number: 1 } as ForwardedShortcut);
    expect(argumentsOf(host, "send")).toHaveLength(sent + 1);
    expect(typed()).toEqual([]);
    if (end === "a second") host.clock.advance(1000);
    else typedKeys.ask(client, false);
    expect(typed()).toEqual(["t"]);
  },
);

test.each(["a press", "a chord"])(
  "a web page in which no field has the focus yet gets all but letters until %s comes",
  async (end) => {
    const { client, app, typedKeys, typed } = await openWindow();
    for (const key of ["Tab", "a"]) typedKeys.keep(client, letter(key));
    typedKeys.noteLeft(client);
    await settle();
    for (let asked = 0; asked < 3; asked++) typedKeys.ask(app, false);
    expect(typed()).toEqual(["Tab"]);
    if (end === "a press") typedKeys.notePress(app);
    else typedKeys.keep(app, { ...letter("t"), control: true });
    expect(typed()).toEqual(["Tab", "a"]);
  },
);

test("a view gets no letter before all have come back that were typed in the client", async () => {
  const { client, app, typedKeys, typed } = await openWindow();
  for (const key of "abc") typedKeys.keep(client, letter(key));
  await settle();
  typedKeys.ask(client);
  typedKeys.takeBack(client, letter("a"));
  typedKeys.ask(app);
  for (const key of "bc") typedKeys.takeBack(client, letter(key));
  typedKeys.ask(client, false);
  typedKeys.keep(app, letter("d"));
  typedKeys.noteLeft(client);
  await settle();
  typedKeys.ask(app);
  expect(typed()).toEqual(["abc", "abc", "d"]);
});

test("letters for a site are for nobody once the user presses into a field, however late they come", async () => {
  const { host, client, app, typedKeys, typed } = await openWindow();
  typedKeys.keep(client, letter("a"));
  typedKeys.noteLeft(client);
  typedKeys.ask(app, false);
  typedKeys.keep(app, letter("b"));
  await settle();
  for (const ms of [4000, 2000]) {
    typedKeys.notePlace(client, true);
    host.clock.advance(ms);
  }
  typedKeys.keep(client, letter("d"));
  typedKeys.keep(app, letter("c"));
  typedKeys.noteLeft(app);
  await settle();
  for (let asked = 0; asked < 3; asked++) typedKeys.ask(client);
  expect(typed().join("")).toBe("d");
});

test.each(["a few seconds", "a press"])(
  "after %s nobody waits for a view that hangs, and what it tells later is not lost",
  async (end) => {
    const { host, client, app, typedKeys, typed } = await openWindow();
    typedKeys.lend(app);
    typedKeys.ask(client);
    await settle();
    expect(typed()).toEqual([]);
    if (end === "a press") host.fire(client, "mouse-down");
    else host.clock.advance(5000);
    expect(typed()).toEqual([""]);
    typedKeys.keep(app, letter("a"));
    typedKeys.noteLeft(app);
    await settle();
    typedKeys.ask(client);
    expect(typed()).toEqual(["", "", "a"]);
  },
);

test("a page that tells late of a press elsewhere, and has left nothing, stops nobody's keys", async () => {
  const { client, app, typedKeys, typed } = await openWindow();
  typedKeys.ask(client);
  await settle();
  typedKeys.ask(app);
  typedKeys.notePress(app);
  await settle();
  expect(typed()).toEqual(["", ""]);
  typedKeys.noteLeft(client);
  expect(typed()).toEqual(["", ""]);
});

test("a view gets its keys back from a client that has come and gone without a word", async () => {
  const { host, app, typedKeys, typed } = await openWindow();
  typedKeys.lend(app);
  host.clock.advance(9_000);
  // Another chord takes it anew.
  typedKeys.lend(app);
  typedKeys.keep(app, letter("a"));
  host.clock.advance(9_000);
  expect(typed()).toEqual([]);
  host.clock.advance(1_000);
  expect(typed()).toEqual([""]);
  await settle();
  typedKeys.ask(app);
  expect(typed()).toEqual(["", "a"]);
});

test.each(["a minute", "a press in the view"])(
  "what is typed for a client that does not come is for nobody else, and after %s nobody waits for that",
  async (end) => {
    const { host, client, app, typedKeys, typed } = await openWindow();
    const pressChord = () => {
      typedKeys.lend(app);
      typedKeys.announce(app, {} as ForwardedShortcut);
    };
    pressChord();
    host.clock.advance(50_000);
    pressChord();
    for (const key of ["a", "Enter"]) typedKeys.keep(app, letter(key));
    host.clock.advance(50_000);
    expect(typed()).toEqual([]);
    if (end === "a minute") host.clock.advance(10_000);
    else typedKeys.notePress(app);
    typedKeys.ask(client);
    await settle();
    expect(typed()).toEqual(["", ""]);
    typedKeys.noteLeft(client);
    typedKeys.keep(app, letter("b"));
    await settle();
    typedKeys.ask(app);
    expect(typed()).toEqual(["", "", "b"]);
  },
);

test("what is still typed in a window that the user leaves comes first in the next one", async () => {
  const [last, next] = [await openWindow(), await openWindow()];
  last.typedKeys.keep(last.client, letter("a"));
  last.typedKeys.leadTo(next.typedKeys);
  next.typedKeys.ask(next.client);
  next.typedKeys.keep(next.client, letter("c"));
  await settle();
  // Its client does not know yet that they are not for a message.
  expect(next.typed()).toEqual([]);
  next.typedKeys.noteTabs();
  expect(next.typed()).toEqual(["a"]);
  last.typedKeys.keep(last.client, letter("b"));
  last.typedKeys.noteLeft(last.client);
  for (let asked = 0; asked < 2; asked++) next.typedKeys.ask(next.client);
  expect(next.typed()).toEqual(["a", "b", "c"]);

  last.typedKeys.keep(last.client, letter("d"));
  await settle();
  last.typedKeys.ask(last.client);
  expect(last.typed()).toEqual(["d"]);
});

test("who can't go on in the next window does so in the last, once its page is ready for that", async () => {
  const [last, next] = [await openWindow(), await openWindow()];
  last.typedKeys.leadTo(next.typedKeys);
  for (const [key, isReady] of [
    ["a", false] as const,
    ["b", true] as const,
    ["c", true] as const,
  ]) {
    last.typedKeys.keep(last.client, letter(key));
    last.typedKeys.ask(last.client, isReady);
    await settle();
  }
  next.typedKeys.noteTabs();
  next.typedKeys.ask(next.client);
  expect([last.typed().join(""), next.typed().join("")]).toEqual(["c", "ab"]);
});

test.each([
  ["a press there", "ab"],
  ["a minute", "b"],
])("a window that never takes its dragged tabs has the keyboard after %s", async (end, left) => {
  const [last, next] = [await openWindow(), await openWindow()];
  last.typedKeys.leadTo(next.typedKeys);
  last.typedKeys.noteLeft(last.client);
  next.typedKeys.keep(next.client, letter("a"));
  next.typedKeys.ask(next.client);
  await settle();
  if (end === "a minute") next.host.clock.advance(60_000);
  else next.host.fire(next.client, "mouse-down");
  next.typedKeys.keep(next.client, letter("b"));
  for (let asked = 0; asked < 2; asked++) next.typedKeys.ask(next.client);
  expect(next.typed().join("")).toBe(left);
});

/** Answers whether the display still holds what was typed after the last chord. */
function followHold(host: MemoryHost) {
  const letGo = vi.fn();
  void Promise.resolve(argumentsOf(host, "holdKeysInDisplay").at(-1)?.[0]).then(letGo);
  return async () => {
    await settle();
    return letGo.mock.calls.length === 0;
  };
}

test("the display holds what follows a view's chord until that has led the keyboard away, or back", async () => {
  const { host, client, app, typedKeys } = await openWindow();
  typedKeys.hold(app);
  const isHeld = followHold(host);
  typedKeys.ask(app);
  await settle();
  typedKeys.ask(client);
  expect(await isHeld()).toBe(true);
  typedKeys.noteLeft(client);
  typedKeys.ask(app);
  expect(await isHeld()).toBe(false);
});

test("what a page asks after another has got its keyboard takes nothing from that", async () => {
  const { host, client, app, typedKeys } = await openWindow();
  typedKeys.hold();
  const isHeld = followHold(host);
  typedKeys.ask(app);
  typedKeys.ask(client, false);
  expect(await isHeld()).toBe(true);
  typedKeys.noteLeft(client);
  expect(await isHeld()).toBe(false);
});

test("letters for a page that does not come are dropped, and the chord after them acts", async () => {
  const { client, typedKeys, typed } = await openWindow();
  const close = { ...letter("w"), control: true };
  for (const key of [letter("a"), letter("Tab"), close, letter("b")]) typedKeys.keep(client, key);
  await settle();
  typedKeys.drop();
  for (let asked = 0; asked < 3; asked++) typedKeys.ask(client);
  expect(typed()).toEqual(["w", "b", ""]);
});
