/*
 * Turns a tree of menu items into a script for the host page, waits for its answer and carries
 * that out. The number in an answer is an index into the `choices` that `drawItems` filled for
 * this popup, so the two belong together.
 */
import type { MenuItem, Menus, PopupMenu } from "../../contract.ts";
import { chooseItem, labelOf } from "../../menu-roles.ts";
import type { ChromiumHost } from "../host.ts";
import { type DrawnItem, type MenuAnswer, menuScript } from "./menu-view.ts";
import type { ChromiumWindow } from "./window.ts";

export class ChromiumMenus implements Menus {
  constructor(private readonly host: ChromiumHost) {}

  async popup({ items, window, x, y, isByKey, onClose }: PopupMenu) {
    const choices: MenuItem[] = [];
    const place = window as ChromiumWindow;
    const page = this.host.focus.pageOf(place) ?? place.page;
    // Read before the script runs, since the open menu takes the keyboard; `returnKeyboard` gets
    // it afterwards.
    const { focus } = page.reports;
    const ctrl = this.host.dialogs.texts?.ctrl ?? "Ctrl";
    const pointer = this.host.screen.cursorPoint();
    // A pointer at x 500 over content that begins at 200 gives 300.
    const content = window.getContentBounds();
    const script = menuScript({
      items: drawItems(items, choices, ctrl),
      x: x ?? pointer.x - content.x,
      y: y ?? pointer.y - content.y,
      isByKey,
      pageId: page.id,
    });
    // A script that fails counts as a cancelled menu: `onClose` still runs, and nothing is chosen.
    const answer = (await place.link.evaluate(script).catch(() => null)) as MenuAnswer;
    const item = typeof answer === "number" ? choices[answer] : undefined;
    // The page has not seen the press, and could open no file dialog by it.
    if (item) await place.page.target.run(() => {}).catch(() => {});
    await page.reports.returnKeyboard(focus).catch(() => {});
    onClose?.();
    if (item) chooseItem(item, page);
    // What remains is a right click beside the menu, passed on to the page it hit if that still
    // exists.
    if (answer === null || typeof answer === "number") return;
    const pressed = [...this.host.pages].find(({ id }) => id === answer.id);
    pressed?.pressRight(answer);
  }

  setApplicationMenu(items: MenuItem[]) {
    this.host.keys.setMenu(items);
  }
}

/** The position of an item among `choices` is what the host page answers when it is chosen. */
function drawItems(items: MenuItem[], choices: MenuItem[], ctrl: string): DrawnItem[] {
  const shown = items.filter(({ visible }) => visible !== false);
  // An item is pushed before its submenu is drawn: A, B with C inside, and D get 0, 1, 2 and 3.
  // Separators take a number too, hidden items none.
  return shown.map((item) => ({
    type: item.type === "separator" ? "separator" : "item",
    id: choices.push(item) - 1,
    label: labelOf(item),
    sublabel: item.sublabel ?? "",
    keys: item.accelerator?.replace(/(CmdOrCtrl|CommandOrControl|Control)(?=\+)/gi, ctrl) ?? "",
    isEnabled: item.enabled !== false,
    isChecked: item.type === "checkbox" ? item.checked === true : undefined,
    items: item.items && drawItems(item.items, choices, ctrl),
  }));
}
