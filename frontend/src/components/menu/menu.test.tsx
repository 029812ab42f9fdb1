// @vitest-environment happy-dom
import { act, type ReactElement } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { activateLocale } from "#shared/locale/catalogs.ts";
import type { OverlayClient } from "#shared/runtime/ground/overlay/overlay-client.ts";
import type { MenuEntry, NativeMenuItem } from "#shared/types/menu.ts";
import type { OverlayEvent, PanelSpec } from "#shared/types/overlay.ts";
import type { ShellBridge } from "#shared/types/shell-bridge.ts";
import { BrowserContextMenu, BrowserContextMenuTrigger } from "./browser-context-menu.tsx";
import { BrowserDropdownMenu, BrowserDropdownMenuTrigger } from "./browser-dropdown-menu.tsx";
import {
  BrowserMenuItem,
  BrowserMenuLabel,
  BrowserMenuSeparator,
  BrowserMenuSubmenu,
  menuElementsFromEntries,
  menuEntriesFromChildren,
} from "./menu-elements.tsx";
import { invokeMenuControl, menuEntriesToWire, selectMenuItem } from "./menu-entries.ts";
import {
  isEditableTarget,
  toAccelerator,
  toDrawnShortcut,
  toNativeMenuItems,
} from "./native-menu.ts";
import { ContextMenuTrigger, DropdownMenuTrigger } from "./native-menu-triggers.tsx";
import { OverlayMenu } from "./use-overlay-menu.ts";

// The menus time themselves: a dismissal counts as recent for 300 ms, held-back entries follow
// after 100 ms, and a right click opens the system's menu from a timeout. A faked clock lets the
// tests step to either side of those moments. The global flag tells React that act is in use here,
// without which it warns.
beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  // Whether a trigger asks the system or draws a menu depends on this property alone, so one left
  // behind by a test would switch the following tests to the system's menu.
  delete window.tovane;
  document.body.replaceChildren();
});

test("reads entries from elements and names each by its place", () => {
  // JSX splits "Copy {2} files" into three children, two strings and a number, which have to be
  // joined to one label. The string and the span between the entries yield nothing themselves.
  const entries = menuEntriesFromChildren([
    <BrowserMenuItem key="a">Copy {2} files</BrowserMenuItem>,
    "text between",
    <span key="b">no entry</span>,
    <BrowserMenuSubmenu key="c" label="More">
      <BrowserMenuItem iconUrl="https://a.test/i.png" icon="file" danger>
        {7}
      </BrowserMenuItem>
    </BrowserMenuSubmenu>,
    <BrowserMenuLabel key="d">End</BrowserMenuLabel>,
  ]);
  // The ids count places, not entries: the submenu is "i-2" although it is the second entry, and
  // its child adds its own place to that, "i-2-0". Of the two icons given, the address wins over
  // the name. An array in toMatchObject must also match in length, so a stray entry for the span
  // would fail here.
  expect(entries).toMatchObject([
    { type: "item", id: "i-0", label: "Copy 2 files" },
    {
      type: "submenu",
      id: "i-2",
      items: [{ id: "i-2-0", label: "7", icon: "https://a.test/i.png", destructive: true }],
    },
    { type: "label", id: "i-3", label: "End" },
  ]);
  // A fragment takes up a place of its own, hence "i-0-0" and "i-0-1" for what it holds, and not
  // "i-0" and "i-1".
  const fragment = (
    <>
      <BrowserMenuItem>Inner</BrowserMenuItem>
      <BrowserMenuSeparator />
    </>
  );
  expect(menuEntriesFromChildren(fragment)).toMatchObject([{ id: "i-0-0" }, { id: "i-0-1" }]);
});

test("declares entries that are given as data, and tells which was chosen", () => {
  const chosen: string[] = [];
  const data: MenuEntry[] = [
    { type: "item", id: "rename", label: "Rename", shortcut: "⌘R", destructive: true },
    {
      type: "submenu",
      id: "more",
      label: "More",
      items: [
        {
          type: "controls",
          id: "zoom",
          label: "Zoom",
          valueLabel: "100%",
          leadingAction: { id: "out", label: "−" },
          trailingAction: { id: "in", label: "+" },
        },
      ],
    },
  ];
  // Goes the whole way round: data becomes elements, and the elements are read back as entries. On
  // the way the entry "rename" gets the id of its place, "i-0", while the callback still hears the
  // id from the data.
  const entries = menuEntriesFromChildren(menuElementsFromEntries(data, (id) => chosen.push(id)));
  expect(menuEntriesToWire(entries)).toMatchObject([
    { ...data[0], id: "i-0" },
    { type: "submenu", label: "More", items: [{ type: "controls", valueLabel: "100%" }] },
  ]);
  // The item is chosen by its new id, "i-0", yet "rename" is heard. The buttons of a controls row
  // keep their own ids, so "in" is found as it is, one level down in the submenu.
  selectMenuItem(entries, "i-0");
  invokeMenuControl(entries, "in");
  expect(chosen).toEqual(["rename", "in"]);
});

// Modifiers come out in the order they were typed, each with its own plus sign, and the key
// follows: "⌃⌥↵" gives "Control+" and "Alt+", then "Return". As the plus sign joins the parts, a
// plus that is itself the key has to be spelled "Plus". An empty shortcut gives undefined and no
// empty accelerator.
test.each([
  ["⇧⌘F", "Shift+CommandOrControl+F"],
  ["⌘+", "CommandOrControl+Plus"],
  ["⌃⌥↵", "Control+Alt+Return"],
  ["⌘0", "CommandOrControl+0"],
  ["", undefined],
])("writes the shortcut %j for the system as %s", (shortcut, accelerator) => {
  expect(toAccelerator(shortcut)).toBe(accelerator);
});

test("a menu that the page draws names its keys as hints do", async () => {
  await activateLocale("de");
  // Registered before the expectation, so the locale goes back to English even when that fails,
  // and later tests don't read German names.
  onTestFinished(async () => void (await activateLocale("en")));
  // First written as "CommandOrControl+Shift+F"; then the first part alone is replaced by the
  // locale's name for the key, "Strg".
  expect(toDrawnShortcut("⌘⇧F")).toBe("Strg+Shift+F");
});

test("hands the system only what an entry has", () => {
  const item = { type: "item", id: "a", label: "A", enabled: false } as const;
  const submenu = { type: "submenu", id: "b", label: "B", sublabel: "", items: [item] } as const;
  const [separator, converted] = toNativeMenuItems([{ type: "separator" }, submenu]);
  // Strict equality also tells a missing key from one that is undefined. A separator has to come
  // out with its type and nothing else, and the submenu must have neither a sublabel key, as its
  // sublabel is empty, nor a checked key. A plain item does carry both of its optional keys, as
  // undefined.
  expect(separator).toStrictEqual({ type: "separator" });
  expect(converted).toStrictEqual({
    type: "submenu",
    id: "b",
    label: "B",
    enabled: true,
    items: [{ ...item, accelerator: undefined, checked: undefined }],
  });
});

test.each([
  ['<input type="text">', true],
  ["<input readonly>", false],
  ['<input type="checkbox">', false],
  ["<textarea disabled></textarea>", false],
  ['<p contenteditable="true"><b></b></p>', true],
  ["<p></p>", false],
])("leaves a right click in %s to the text: %s", (markup, expected) => {
  document.body.innerHTML = markup;
  // Takes the nested element where the markup has one, as a click in formatted text lands on an
  // inner element and the editable one has to be found among its ancestors.
  const target = document.body.querySelector("b") ?? document.body.firstElementChild;
  expect(isEditableTarget(target)).toBe(expected);
});

/**
 * Stands in for the overlay client by writing down what it is asked to do. It answers nothing of
 * its own accord: a test plays the panel's part by calling emit. It has no keyboard, which the
 * menu treats as optional.
 */
class FakeClient {
  readonly opened: PanelSpec[] = [];
  readonly closed: string[] = [];
  readonly updates: unknown[] = [];
  listeners = new Set<(event: OverlayEvent) => void>();

  onEvent(listener: (event: OverlayEvent) => void) {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  async openPanel(spec: PanelSpec) {
    this.opened.push(spec);
  }

  async closePanel(id: string) {
    this.closed.push(id);
  }

  async updatePanel(patch: unknown) {
    this.updates.push(patch);
  }

  emit(event: OverlayEvent) {
    // Goes over a copy, so a listener that is added while an event is being delivered doesn't hear
    // that same event.
    for (const listener of [...this.listeners]) listener(event);
  }
}

test("follows one panel at a time, and runs what its user chose", () => {
  const client = new FakeClient();
  const chosen: string[] = [];
  const inner: MenuEntry = {
    type: "item",
    id: "in",
    label: "In",
    onSelect: () => chosen.push("in"),
  };
  let entries: MenuEntry[] = [];
  const menu = new OverlayMenu();
  menu.client = client as unknown as OverlayClient;
  menu.readEntries = () => entries;

  // With no entries there is nothing to open, and no empty panel appears.
  menu.open({ point: { x: 5, y: 6 } });
  expect(client.opened).toEqual([]);

  entries = [{ type: "submenu", id: "sub", label: "Sub", items: [inner] }];
  // The second call closes the first panel before it opens its own. A point becomes an anchor
  // without size, so the panel is placed by the same kind of rectangle as one that hangs from a
  // button.
  menu.open({ point: { x: 5, y: 6 } });
  menu.open({ point: { x: 7, y: 8 } });
  const [first, second] = client.opened.map(({ id }) => id) as [string, string];
  expect(client.closed).toEqual([first]);
  expect(client.opened[1]).toMatchObject({ anchor: { x: 7, y: 8, width: 0, height: 0 } });

  // The entries are copied anew at each update but compared by content, so an unchanged list sends
  // nothing. One more separator makes a difference, and one update goes out.
  menu.update();
  expect(client.updates).toEqual([]);
  entries = [...entries, { type: "separator", id: "end" }];
  menu.update();
  expect(client.updates).toHaveLength(1);

  const action = { type: "select", itemId: "in" };
  // An action that arrives late from the closed panel carries the old id and must not run
  // anything, even though the item it names also exists in the open menu.
  client.emit({ type: "panel:action", panelId: first, action });
  expect(chosen).toEqual([]);
  client.emit({ type: "panel:action", panelId: second, action });
  expect(chosen).toEqual(["in"]);

  client.emit({ type: "panel:close", panelId: second, reason: "dismiss" });
  // Closing gives back the subscription too; otherwise each opened menu would leave a listener
  // behind.
  expect(client.listeners.size).toBe(0);
  // Checks the edge exactly: at 299 ms the dismissal still counts as recent, at 300 ms no longer.
  vi.advanceTimersByTime(299);
  expect(menu.wasJustDismissed).toBe(true);
  vi.advanceTimersByTime(1);
  expect(menu.wasJustDismissed).toBe(false);
});

test("shows the first of many entries, and sends all once they show", () => {
  const client = new FakeClient();
  const menu = new OverlayMenu();
  menu.client = client as unknown as OverlayClient;
  const entries = Array.from({ length: 2000 }, (_, at) => ({ type: "separator", id: `${at}` }));
  menu.readEntries = () => entries as MenuEntry[];
  menu.open({ point: { x: 0, y: 0 } });
  // While part of the list is held back an update is skipped, as it would send all 2000 entries
  // before the panel shows.
  menu.update();
  expect(client.updates).toEqual([]);
  const { id = "", contentProps } = client.opened[0] ?? {};
  expect(contentProps?.items).toEqual(entries.slice(0, 40));
  // The wait starts with the panel's report that it is open, not with the call to open it. After
  // 100 ms one update brings the full list.
  client.emit({ type: "panel:opened", panelId: id });
  vi.advanceTimersByTime(100);
  expect(client.updates).toMatchObject([{ contentProps: { items: entries } }]);
});

test("goes with its button when that is scrolled or the window resized, and not else", () => {
  const client = new FakeClient();
  const menu = new OverlayMenu();
  menu.client = client as unknown as OverlayClient;
  menu.readEntries = () => [{ type: "item", id: "a", label: "A" }];
  const [list, other] = [document.createElement("div"), document.createElement("div")];
  const button = list.appendChild(document.createElement("button"));
  document.body.append(list, other);

  menu.open({ anchor: button });
  // Replaced after the menu has opened, so these numbers can reach an update only if the button is
  // measured again.
  button.getBoundingClientRect = () => new DOMRect(10, 40, 80, 20);
  const tellsAfter = (type: string, target: EventTarget) => {
    // Emptied in place, because the same array is handed back each time; a result has to be
    // checked before the next call clears it. The clock moves on 20 ms so that an update put off
    // for a moment is counted as well.
    client.updates.length = 0;
    target.dispatchEvent(new Event(type));
    vi.advanceTimersByTime(20);
    return client.updates;
  };
  const moved = [{ anchor: { x: 10, y: 40, width: 80, height: 20 } }];
  // The button lies in the list and not in the other element, so scrolling the latter can't move
  // it and nothing is sent.
  expect(tellsAfter("scroll", other)).toEqual([]);
  expect(tellsAfter("scroll", list)).toMatchObject(moved);
  expect(tellsAfter("resize", window)).toMatchObject(moved);
});

const items: NativeMenuItem[] = [{ type: "item", id: "open", label: "Open" }];

async function draw(element: ReactElement) {
  const container = document.body.appendChild(document.createElement("div"));
  // Awaiting act lets React finish the render and its effects before a test looks for the button.
  await act(async () => createRoot(container).render(element));
  return container;
}

test("lets a tooltip around a trigger hear the pointer too", async () => {
  const heard: string[] = [];
  const hear = ({ type }: { type: string }) => heard.push(type);
  const container = await draw(
    <BrowserContextMenu>
      <BrowserContextMenuTrigger onContextMenu={hear}>
        <div>
          <BrowserDropdownMenu>
            <BrowserDropdownMenuTrigger onPointerDown={hear} onClick={hear}>
              <button type="button">Menu</button>
            </BrowserDropdownMenuTrigger>
          </BrowserDropdownMenu>
        </div>
      </BrowserContextMenuTrigger>
    </BrowserContextMenu>,
  );
  // A tooltip puts its handlers on the element it wraps, so a trigger has to pass them on beside
  // its own. All three events start at the inner button; the last has to bubble up to the area
  // around the dropdown to be heard.
  for (const type of ["pointerdown", "click", "contextmenu"]) {
    container.querySelector("button")?.dispatchEvent(new MouseEvent(type, { bubbles: true }));
  }
  expect(heard).toEqual(["pointerdown", "click", "contextmenu"]);
});

/**
 * Has to be called before drawing, since the triggers look for the system's menu when they render.
 * The answer is the id of the chosen item, or null for a menu left without a choice.
 */
function withNativeMenu(answer: string | null) {
  const showContextMenu = vi.fn(async () => answer);
  window.tovane = { menu: { showContextMenu } } as unknown as ShellBridge;
  return showContextMenu;
}

test("opens the system's menu where there is one", async () => {
  const showContextMenu = withNativeMenu("open");
  const heard: unknown[] = [];
  const container = await draw(
    <DropdownMenuTrigger
      items={items}
      onSelect={(id) => heard.push(id)}
      onOpenChange={(open) => heard.push(open)}
    >
      <button type="button">Menu</button>
    </DropdownMenuTrigger>,
  );
  await act(async () => container.querySelector("button")?.click());
  expect(showContextMenu).toHaveBeenCalledOnce();
  // The order matters to callers: the menu reports open, then the choice, and closed last.
  expect(heard).toEqual([true, "open", false]);
});

test("leaves the right click in a text field to the field's own menu", async () => {
  const showContextMenu = withNativeMenu(null);
  const container = await draw(
    <ContextMenuTrigger items={items}>
      <div>
        <input />
      </div>
    </ContextMenuTrigger>,
  );
  const rightClick = async (selector: string) => {
    // Without cancelable, preventDefault would have no effect and the returned flag would be false
    // in either case.
    const event = new MouseEvent("contextmenu", { bubbles: true, cancelable: true });
    await act(async () => {
      container.querySelector(selector)?.dispatchEvent(event);
      // The trigger opens the menu from a timeout, so the call would not have happened yet without
      // running the timers.
      vi.runAllTimers();
    });
    return event.defaultPrevented;
  };
  expect(await rightClick("input")).toBe(false);
  expect(showContextMenu).not.toHaveBeenCalled();
  expect(await rightClick("div")).toBe(true);
  expect(showContextMenu).toHaveBeenCalledOnce();
});
