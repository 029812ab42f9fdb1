// @vitest-environment happy-dom
import { act, useEffect, useState } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  createInlineOverlayBridge,
  type InlineOverlayBridge,
} from "#shared/runtime/ground/overlay/inline-overlay-bridge.ts";
import { OverlayClient } from "#shared/runtime/ground/overlay/overlay-client.ts";
import type {
  ModalPanel,
  OverlayEvent,
  OverlayHostBounds,
  PanelContentKey,
  PanelSpec,
  WidgetPanel,
} from "#shared/types/overlay.ts";
import type { OverlayHostBridge } from "#shared/types/overlay-host.ts";
import { Modal } from "../components/modal/modal.tsx";
import { ownEscapeAttribute } from "../components/overlay/inside-panel.ts";
import { FindBar } from "./find-bar.tsx";
import { OverlayRoot } from "./overlay-root.tsx";
import {
  type ModalContentProps,
  type PanelContentProps,
  registerPanelCode,
  registerPanelContent,
} from "./panel-content.ts";

const textKey = "test-text" as PanelContentKey;
const actingKey = "test-acting" as PanelContentKey;
const askingKey = "test-asking" as PanelContentKey;
const listKey = "test-list" as PanelContentKey;
const throwingKey = "test-throwing" as PanelContentKey;
const busyKey = "test-busy" as PanelContentKey;

interface TextProps extends PanelContentProps {
  text?: string;
  disabled?: boolean;
}

registerPanelContent(textKey, ({ text, disabled, onDismiss }: TextProps) => (
  <button type="button" disabled={disabled} onClick={onDismiss}>
    {text}
  </button>
));
registerPanelContent(actingKey, ({ onAction }: PanelContentProps) => (
  <button type="button" onClick={() => onAction({ type: "act" })}>
    act
  </button>
));
registerPanelContent(askingKey, ({ onAction, guardDismissal }: ModalContentProps) => {
  const [isEdited, setEdited] = useState(true);
  useEffect(() => (isEdited ? guardDismissal(() => onAction({ type: "ask" })) : undefined));
  return (
    <button type="button" onClick={() => setEdited(false)}>
      undo
    </button>
  );
});
registerPanelContent(listKey, () => <p {...{ [ownEscapeAttribute]: "" }} />);
registerPanelContent(busyKey, ({ type }: PanelContentProps & { type?: string }) => (
  <input ref={(input) => input?.focus()} readOnly aria-disabled type={type} />
));
registerPanelContent(throwingKey, () => {
  throw new Error("never draws");
});

let root: Root;
let bridge: InlineOverlayBridge;
let events: string[];

beforeEach(() => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  bridge = createInlineOverlayBridge();
  events = [];
  bridge.shell.onEvent((event) => {
    if (event.type !== "panel:layout") events.push(describe(event));
  });
});

afterEach(async () => {
  await act(async () => void bridge.shell.closeAll());
  await act(async () => root.unmount());
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

function describe(event: OverlayEvent): string {
  if (event.type === "panel:failed") return `failed ${event.remedy}`;
  if (event.type === "panel:close") return `close ${event.panelId} ${event.reason}`;
  return "panelId" in event ? `${event.type.slice(6)} ${event.panelId}` : event.type;
}

async function draw(host: Partial<OverlayHostBridge> = {}) {
  root = createRoot(document.body.appendChild(document.createElement("div")));
  await act(async () => root.render(<OverlayRoot host={{ ...bridge.host, ...host }} />));
  events = [];
}

/** What the panels said while something was done to them. */
async function during(step: () => unknown): Promise<string[]> {
  events = [];
  await act(async () => void step());
  return events;
}

const dialog = (id: string, fields: Partial<ModalPanel> = {}): ModalPanel => ({
  id,
  kind: "modal",
  contentKey: textKey,
  contentProps: { text: id },
  ...fields,
});
const widget = (id: string, contentKey = textKey): WidgetPanel => ({
  id,
  kind: "widget",
  contentKey,
  contentProps: { text: id },
  width: 10,
  height: 10,
});
const menu = (id: string, items: unknown[]): PanelSpec => ({
  id,
  kind: "menu",
  contentKey: "browser-menu",
  contentProps: { items },
  anchor: { x: 0, y: 0, width: 10, height: 10 },
});
const tooltip = (id: string): PanelSpec => ({
  id,
  kind: "tooltip",
  text: id,
  anchor: { x: 0, y: 0, width: 10, height: 10 },
});

const open = (...specs: PanelSpec[]) =>
  during(() => {
    for (const spec of specs) void bridge.shell.openPanel(spec);
  });
const pressEscape = (init: KeyboardEventInit = {}) => {
  const event = new KeyboardEvent("keydown", {
    key: "Escape",
    bubbles: true,
    cancelable: true,
    ...init,
  });
  document.body.dispatchEvent(event);
  return event.defaultPrevented;
};
const drawnTexts = () => Array.from(document.querySelectorAll("button"), (it) => it.textContent);

test("a press on a panel that leaves the page usable is for what lies below, but none on its buttons", async () => {
  await draw();
  await open(widget("actions"), widget("words", listKey));
  const press = (selector: string) =>
    during(() =>
      document
        .querySelector(selector)
        ?.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true })),
    );
  const told = [await press("p"), await press("button")];
  await open(dialog("question"));
  expect([...told, await press("p")]).toEqual([["panel:press"], [], []]);
});

test("a press that comes after the last dialog is for what lies below, unless it is on another panel", async () => {
  await draw({ inline: false });
  const presses: OverlayEvent[] = [];
  bridge.shell.onEvent((event) => event.type === "panel:press" && presses.push(event));
  const press = (target: Element | null, detail = 1) =>
    during(() =>
      target?.dispatchEvent(
        new MouseEvent("mousedown", { clientX: 3, clientY: 5, detail, bubbles: true }),
      ),
    );
  await open(widget("toast"), dialog("question"));
  await press(document.body);
  await during(() => bridge.shell.closePanel("question"));
  await press(document.querySelector("button"));
  // Of a double click on what has closed the dialog.
  await press(document.body, 2);
  expect(presses).toEqual([]);
  await press(document.body);
  expect(presses).toEqual([{ type: "panel:press", x: 3, y: 5, isLate: true }]);
});

/** Panels in a page of their own, which has the keyboard. */
async function drawWithKeys() {
  const bridgeOfKeys = { keep: vi.fn(), ask: vi.fn(), settle: vi.fn(), drop: vi.fn() };
  vi.spyOn(document, "hasFocus").mockReturnValue(true);
  await draw({ inline: false, typedKeys: { ...bridgeOfKeys, press() {}, leave() {} } });
  const isKept = () => {
    const key = new KeyboardEvent("keydown", { key: "a", bubbles: true, cancelable: true });
    document.body.dispatchEvent(key);
    return key.defaultPrevented;
  };
  // There is nobody to type again what has come before.
  const settle = () =>
    act(async () => {
      await new Promise((resolve) => setTimeout(resolve, 20));
      window.dispatchEvent(new KeyboardEvent("keyup", { key: "\uE000" }));
    });
  return { bridgeOfKeys, isKept, settle };
}

test.each([
  ["text", true],
  ["password", false],
])(
  "what is typed in a field (%s) whose dialog is busy waits for the client: %s",
  async (type, waits) => {
    const { isKept, settle } = await drawWithKeys();
    await open(dialog("a", { contentKey: busyKey, contentProps: { type } }));
    await settle();
    expect(isKept()).toBe(waits);
  },
);

test("an Escape waits its turn behind the letters that were typed before it", async () => {
  const { bridgeOfKeys, isKept } = await drawWithKeys();
  await open(dialog("a"));
  expect(isKept()).toBe(true);
  expect(await during(pressEscape)).toEqual([]);
  expect(bridgeOfKeys.keep.mock.calls.map(([{ key }]) => key)).toEqual(["a", "Escape"]);
  const typedAgain = { location: KeyboardEvent.DOM_KEY_LOCATION_RIGHT };
  expect(await during(() => pressEscape(typedAgain))).toEqual(["close a escape"]);
});

test("a choice has the letters after it wait until the client has acted, or another panel comes", async () => {
  const { bridgeOfKeys, isKept, settle } = await drawWithKeys();
  const client = new OverlayClient(bridge.shell);
  await during(() => client.openPanel(dialog("a", { contentKey: actingKey })));
  await settle();
  expect(isKept()).toBe(false);
  // A browser sets it by itself.
  vi.stubGlobal("event", new Event("click"));
  document.querySelector("button")?.click();
  expect(isKept()).toBe(true);
  bridgeOfKeys.ask.mockClear();
  await settle();
  expect(bridgeOfKeys.ask).toHaveBeenCalledWith(true);
  document.querySelector("button")?.click();
  expect(isKept()).toBe(true);
  await during(pressEscape);
  expect(bridgeOfKeys.drop).toHaveBeenCalled();
});

test.each([
  ["above the page, which hears of it by this alone", false, ["panel:press", "close menu dismiss"]],
  ["in the page, which hears of it too", true, ["close menu dismiss"]],
])("a press beside a menu %s", async (_, inline, told) => {
  await draw({ inline });
  await open(menu("menu", []));
  // The menu listens once the press that has opened it is over.
  await act(() => new Promise((resolve) => setTimeout(resolve)));
  const press = new PointerEvent("pointerdown", { bubbles: true, pointerType: "mouse" });
  expect(await during(() => document.body.dispatchEvent(press))).toEqual(told);
});

test("answers each open once its content is there, also one that replaces a panel", async () => {
  await draw();
  expect(await open(dialog("a"))).toEqual(["opened a"]);
  expect(await open(dialog("a", { contentProps: { text: "new" } }))).toEqual(["opened a"]);
  expect(drawnTexts()).toEqual(["new"]);

  await during(() =>
    bridge.shell.updatePanel({ id: "a", kind: "widget", contentProps: { text: "no" } }),
  );
  await during(() =>
    bridge.shell.updatePanel({ id: "a", kind: "modal", contentProps: { text: "yes" } }),
  );
  expect(drawnTexts()).toEqual(["yes"]);
  expect(await during(() => bridge.shell.closePanel("gone"))).toEqual(["close gone request"]);
  expect(await during(() => bridge.shell.closeAll("reload"))).toEqual(["close a reload"]);
});

test("lets tooltips lie side by side, and clears them for any other panel", async () => {
  await draw();
  await open(tooltip("a"), tooltip("b"));
  expect(document.querySelectorAll('[role="tooltip"]')).toHaveLength(2);
  expect(await open(widget("c"))).toEqual(["close a dismiss", "close b dismiss", "opened c"]);
});

test("closes the topmost panel by Escape, and keeps one that is locked", async () => {
  await draw();
  await open(dialog("a"), dialog("b", { locked: true }));
  expect(await during(() => expect(pressEscape()).toBe(true))).toEqual([]);
  await during(() => document.querySelectorAll("button")[1]?.click());
  expect(drawnTexts()).toEqual(["a", "b"]);

  expect(await during(() => bridge.shell.closePanel("b"))).toEqual(["close b request"]);
  // The strip comes back at once, and would keep the dialog open for ever.
  await open(widget("strip", "split-resize-handle"));
  await during(() => pressEscape({ isComposing: true }));
  expect(await during(pressEscape)).toEqual(["close a escape"]);
});

test("asks the content before Escape closes a dialog in which something was typed", async () => {
  await draw();
  await open(dialog("a", { contentKey: askingKey }));
  expect(await during(pressEscape)).toEqual(["action a"]);
  await during(() => document.querySelector("button")?.click());
  expect(await during(pressEscape)).toEqual(["close a escape"]);
});

test("leaves Escape to a panel that has a use of its own for it", async () => {
  const typedKeys = {
    keep: vi.fn(),
    ask: vi.fn(() => void window.dispatchEvent(new KeyboardEvent("keyup", { key: "\uE000" }))),
    settle() {},
    drop() {},
    press() {},
    leave() {},
  };
  await draw({ typedKeys });
  await open(dialog("a", { contentKey: listKey }));
  typedKeys.ask.mockClear();
  await during(() => window.dispatchEvent(new Event("focus")));
  await vi.waitFor(() => expect(typedKeys.ask).toHaveBeenCalled());
  await during(pressEscape);
  expect(typedKeys.keep).not.toHaveBeenCalled();
});

test("leaves Escape to the page while only passive panels are shown", async () => {
  await draw();
  await open(widget("a"));
  expect(await during(() => expect(pressEscape()).toBe(false))).toEqual([]);
  document.querySelector("button")?.focus();
  // In a view of their own, panels get a key only when it is theirs.
  await during(() => root.unmount());
  await draw({ hasKeyboard: undefined });
  await open(widget("a"));
  expect(await during(pressEscape)).toEqual(["close a escape"]);
});

test("says that a panel's code is missing, and asks for it again with the next press", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  vi.stubGlobal("fetch", () => Promise.reject(new TypeError("Failed to fetch")));
  const key = "test-late" as PanelContentKey;
  const load = vi.fn().mockRejectedValueOnce(new TypeError("Failed to fetch"));
  registerPanelCode(
    key,
    load.mockResolvedValue(() => <button type="button">late</button>),
  );
  await draw();
  expect(await open(dialog("a", { contentKey: key }))).toEqual([
    "close a dismiss",
    "failed connection",
  ]);
  expect(await open(dialog("a", { contentKey: key }))).toEqual(["opened a"]);
  expect(drawnTexts()).toEqual(["late"]);
});

test("gives a find bar what was typed while its code was on the way", async () => {
  const key = "test-find" as PanelContentKey;
  let arrive = () => {};
  const arrival = new Promise<void>((resolve) => {
    arrive = resolve;
  });
  registerPanelCode(key, () => arrival.then(() => FindBar));
  const inserted: unknown[] = [];
  document.execCommand = (_command, _, text) => {
    inserted.push(document.activeElement?.tagName, text);
    return true;
  };
  await draw({ inline: false });
  const place = { x: 0, y: 0, width: 100, height: 30 };
  const contentProps = { query: "", extraActions: [] };
  await open({
    ...{ id: "find-bar", kind: "popover", contentKey: key, contentProps },
    ...{ anchor: place, hostBounds: place },
  });
  for (const key of "no") document.body.dispatchEvent(new KeyboardEvent("keydown", { key }));
  await act(async () => arrive());
  expect(inserted).toEqual(["INPUT", "no"]);
});

test("selects the text of a find bar that is asked for again, and leaves it alone otherwise", async () => {
  const key = "test-open-find" as PanelContentKey;
  registerPanelContent(key, FindBar);
  await draw({ inline: false });
  const place = { x: 0, y: 0, width: 100, height: 30 };
  const ask = async (opening: number) => {
    const contentProps = { opening, query: "hello", extraActions: [] };
    await open({
      ...{ id: "find-bar", kind: "popover", contentKey: key, contentProps },
      ...{ anchor: place, hostBounds: place },
    });
    const field = document.querySelector("input") as HTMLInputElement;
    return [field.selectionStart, field.selectionEnd];
  };
  expect(await ask(1)).toEqual([5, 5]);
  expect(await ask(1)).toEqual([5, 5]);
  expect(await ask(2)).toEqual([0, 5]);
});

test("removes a panel that can't be drawn, also when it is locked", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  vi.spyOn(console, "warn").mockReturnValue();
  await draw();
  await open(widget("a"));
  expect(await open(dialog("b", { contentKey: throwingKey, locked: true }))).toEqual([
    "close b dismiss",
    "failed null",
  ]);
  const unknown = "test-unknown" as PanelContentKey;
  expect(await open(dialog("c", { contentKey: unknown, locked: true }))).toEqual([
    "close c dismiss",
  ]);
  expect(drawnTexts()).toEqual(["a"]);
  expect(bridge.keyboard.hasInteractivePanel).toBe(false);
});

test("stays readable above a dialog of the page, and hides what lies below one of its own", async () => {
  await draw();
  const page = createRoot(document.body.appendChild(document.createElement("div")));
  await act(async () =>
    page.render(
      <Modal onClose={() => {}}>
        <button type="button">page</button>
      </Modal>,
    ),
  );
  const readable = () =>
    Array.from(document.querySelectorAll("button"))
      .filter((button) => !button.closest('[aria-hidden="true"]'))
      .map((button) => button.textContent);

  await open(widget("a"));
  expect(readable().sort()).toEqual(["a", "page"]);
  await open(dialog("b"));
  expect(readable()).toEqual(["b"]);
  await act(async () => page.unmount());
});

test("keeps what was typed in a panel while its host has no room", async () => {
  const window = { x: 0, y: 0, width: 800, height: 600 };
  let report: (bounds: OverlayHostBounds) => void = () => {};
  await draw({
    onHostBounds(listener) {
      report = listener;
      return () => {};
    },
  });
  const buttons = () => Array.from(document.querySelectorAll("button"));
  await open(dialog("a"), widget("b"));
  const [inWidget] = buttons();
  // So wide is the strip over the divider.
  await during(() => report({ view: { ...window, width: 10 }, window }));
  expect(buttons()).toEqual([inWidget]);
  await during(() => report({ view: window, window }));
  const drawn = buttons();
  expect(drawn).toHaveLength(2);
  expect(drawn.includes(inWidget as HTMLButtonElement)).toBe(true);

  await during(() => report({ view: { ...window, width: 0, height: 0 }, window }));
  expect(drawn.every((button) => button.isConnected)).toBe(true);
});

test("finds the trigger of a panel also from a host that shows a part of the window", async () => {
  const part = { x: 300, y: 100, width: 400, height: 50 };
  await draw({
    onHostBounds(listener) {
      listener({ view: part, window: { x: 0, y: 0, width: 800, height: 600 } });
      return () => {};
    },
  });
  const anchor = { x: 320, y: 110, width: 20, height: 20 };
  await open({ id: "a", kind: "popover", contentKey: textKey, anchor, hostBounds: part });
  const { left, top } = document.querySelector<HTMLElement>("[data-overlay-chrome]")?.style ?? {};
  expect([left, top]).toEqual(["20px", "10px"]);
});

test("begins on the first entry of a menu that a key opens, though nothing here has the keyboard", async () => {
  await draw();
  const items = ["New", "Rename"].map((label) => ({ type: "item", id: label, label }));
  await open({ ...menu("a", items), isByKey: true } as PanelSpec);
  await vi.waitFor(() => expect(document.activeElement?.textContent).toBe("New"));
});

test("keeps the keyboard in the panels when what had it goes", async () => {
  await draw();
  await open(dialog("a"));
  const button = document.querySelector("button");
  button?.focus();
  const items = ["New", "Rename"].map((label) => ({ type: "item", id: label, label }));
  await open(menu("b", items));
  document.querySelectorAll<HTMLElement>('[role="menuitem"]')[1]?.focus();
  await during(() =>
    bridge.shell.updatePanel({ id: "b", kind: "menu", contentProps: { items: items.slice(0, 1) } }),
  );
  expect(document.activeElement?.closest('[role="menu"]')).not.toBeNull();

  await during(pressEscape);
  await vi.waitFor(() => expect(document.activeElement).toBe(button));
});

test("keeps the keyboard in a dialog while the button that has it is disabled", async () => {
  await draw();
  await open(dialog("a"));
  const button = document.querySelector("button");
  button?.focus();
  const disable = (disabled: boolean) =>
    during(() =>
      bridge.shell.updatePanel({ id: "a", kind: "modal", contentProps: { text: "a", disabled } }),
    );
  await disable(true);
  await vi.waitFor(() => expect(document.activeElement?.role).toBe("dialog"));
  await disable(false);
  await vi.waitFor(() => expect(document.activeElement).toBe(button));
  // What is typed for whatever it does waits no longer than the button is there.
  await disable(true);
  await vi.waitFor(() => expect(document.activeElement?.ariaBusy).toBe("true"));
  button?.remove();
  await vi.waitFor(() => expect(document.activeElement?.ariaBusy).toBeNull());
});

test("a dialog that comes in the middle of a word is not answered by the next blank", async () => {
  await draw();
  const press = (key: string, at: number) => {
    const event = new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true });
    Object.defineProperty(event, "timeStamp", { value: at });
    const button = document.querySelector("[role=dialog] button") ?? document.body;
    return button.dispatchEvent(event) ? "pressed" : "dropped";
  };
  press("a", 1000);
  await open(dialog("a"));
  const keys = [" ", "b", "Enter"].map((key, index) => press(key, 1100 + index * 300));
  expect(keys).toEqual(["dropped", "pressed", "dropped"]);
  expect(press("Enter", 2300)).toBe("pressed");
  // Who has gone to the button by a key means it.
  press("c", 2400);
  press("Tab", 2450);
  expect(press(" ", 2500)).toBe("pressed");
});

test("a letter that nothing in a dialog takes goes to where one has written there last", async () => {
  const page = createRoot(document.body.appendChild(document.createElement("div")));
  await act(async () =>
    page.render(
      <Modal onClose={() => {}}>
        <input />
        <input />
        <button type="button">page</button>
      </Modal>,
    ),
  );
  const [first, second] = [...document.querySelectorAll("input")];
  for (const field of [first, second]) if (field) field.checkVisibility = () => true;
  const press = (key: string) => {
    document.activeElement?.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true }));
    return document.activeElement;
  };
  expect(press("a")).toBe(first);
  second?.focus();
  const button = document.querySelector("button");
  button?.focus();
  expect(press(" ")).toBe(button);
  expect(press("b")).toBe(second);
  await act(async () => page.unmount());
});

test("leaves the keyboard to a panel in which somebody writes when a toast goes", async () => {
  await draw();
  const toast = { ...widget("toast", actingKey), preserveFocusOnInteraction: true };
  const anchor = { x: 0, y: 0, width: 10, height: 10 };
  const form = { id: "form", kind: "popover", contentKey: textKey, anchor } as const;
  await open(toast, { ...form, contentProps: { text: "form" }, focusOnOpen: false });
  const [act, field] = ["act", "form"].map((text) =>
    Array.from(document.querySelectorAll("button")).find((it) => it.textContent === text),
  );
  expect(await during(() => act?.click())).toEqual(["action toast", "yield-focus toast"]);
  field?.focus();
  expect(await during(() => act?.click())).toEqual(["action toast"]);
});

test("closes only the menu by a press beside a menu above a dialog", async () => {
  await draw();
  await open(dialog("a"));
  await open(menu("b", [{ type: "item", id: "new", label: "New" }]));
  const press = () =>
    during(() => {
      const scrim = document.querySelector("[data-modal-scrim]");
      for (const type of ["pointerdown", "click"]) {
        scrim?.dispatchEvent(new PointerEvent(type, { bubbles: true, cancelable: true }));
      }
    });
  await vi.waitFor(async () => expect(await press()).toEqual(["close b dismiss"]));
  expect(await press()).toEqual(["close a dismiss"]);
});

test("lets the page scroll again after dialogs that closed together", async () => {
  await draw();
  await open(dialog("a"), dialog("b"));
  expect(document.body.style.overflow).toBe("hidden");
  await during(() => bridge.shell.closeAll());
  expect(document.body.style.overflow).toBe("");
});

test("lays the window's buttons over a dialog on macOS", async () => {
  const close = vi.fn();
  await draw({ platform: "darwin", window: { close } });
  const button = () =>
    document.querySelector<HTMLElement>(
      '#overlay-window-controls-content [aria-label="Close window"]',
    );
  expect(button()).toBeNull();
  await open(dialog("a"));
  button()?.click();
  expect(close).toHaveBeenCalledOnce();
});
