import { scriptOf } from "../pages/injected.ts";
import type { FramePoint, HostPage } from "./host-page.ts";

/** An item as the host page draws it; a separator has no more than its type. */
export interface DrawnItem {
  type: "separator" | "item";
  id: number;
  label: string;
  sublabel: string;
  keys: string;
  isEnabled: boolean;
  /** Undefined for an item that is never checked. */
  isChecked?: boolean;
  items?: DrawnItem[];
}

export interface DrawnMenu {
  items: DrawnItem[];
  x: number;
  y: number;
  isByKey?: boolean;
  /** The page that has the keyboard again afterwards. */
  pageId: number;
}

const style = `
  .menu { position: fixed; z-index: 2147483647; inset: 0; outline: 0; width: auto; height: auto;
    margin: 0; padding: 0; border: 0; overflow: visible; background: none;
    color-scheme: var(--page-scheme, light dark) }
  .menu [role=menu] { position: absolute; box-sizing: border-box; max-height: 100vh; overflow: auto;
    min-width: 160px; max-width: 440px; padding: 4px; border-radius: 8px;
    font: 13px/20px system-ui, sans-serif; color: light-dark(#222, #eee);
    background: light-dark(#fff, #2a2a2a); border: 1px solid light-dark(#0002, #fff2);
    box-shadow: 0 6px 20px #0003 }
  .menu button { display: flex; gap: 8px; width: 100%; padding: 3px 10px; border: 0;
    border-radius: 5px; outline: 0; font: inherit; color: inherit; background: none; text-align: start }
  .menu [aria-expanded=true] { background: light-dark(#0001, #fff2) }
  .menu button:focus { color: #fff; background: #3b6fd8 }
  .menu button[aria-disabled=true] { opacity: .45 }
  .menu .mark { flex: none; width: 12px }
  .menu [role=menu]:not(:has([aria-checked])) .mark { display: none }
  .menu .label { flex: 1; min-width: 0 }
  .menu .label > * { display: block; overflow: hidden; white-space: nowrap; text-overflow: ellipsis }
  .menu .sublabel, .menu .keys { opacity: .6; font-size: 12px }
  .menu hr { margin: 4px 6px; border: 0; border-top: 1px solid currentcolor; opacity: .15 }
`;

/** The id of the chosen item. Or where the user has asked for the next menu, by a right click beside this one. */
export type MenuAnswer = number | FramePoint | null;

/** A script for the host page that draws a menu; its value is a `MenuAnswer`. */
export function menuScript(menu: DrawnMenu): string {
  return scriptOf(openMenu, menu, style);
}

/** A layer above all frames takes pointer and keys from them, and gives the keys back in the end. */
function openMenu(menu: DrawnMenu, style: string): Promise<MenuAnswer> {
  class MenuLayer {
    readonly choice: Promise<MenuAnswer>;
    private readonly layer = document.createElement("div");
    /** The open menus from the first to the innermost, with the item that opened each. */
    private readonly open: { list: HTMLElement; opener: HTMLElement | null }[] = [];
    private choose: (answer: MenuAnswer) => void = () => {};
    /** On a busy machine keys overtake the press before them. */
    private readonly typed: KeyboardEvent[] = [];
    private readonly hostPage = (globalThis as unknown as { hostPage: HostPage }).hostPage;

    constructor() {
      this.choice = new Promise((resolve) => {
        this.choose = resolve;
      });
      document.querySelector(".menu")?.dispatchEvent(new Event("replace"));
      this.layer.className = "menu";
      this.layer.append(this.element("style", "", style));
      this.layer.addEventListener("keydown", (event) => this.press(event));
      this.layer.addEventListener("pointerdown", (event) => {
        const { target, button, clientX, clientY, timeStamp } = event;
        if (target !== this.layer) return;
        const isRight = button === 2;
        this.end(isRight ? this.hostPage.frameAt(clientX, clientY) : null, timeStamp);
      });
      this.layer.addEventListener("close", this.cancel);
      this.layer.addEventListener("replace", () => {
        // The keys stay here, for the next menu.
        this.leave(null);
        this.layer.remove();
      });

      document.body.append(this.layer);
      // A page that fills the window lies above all else.
      if (document.fullscreenElement) {
        this.layer.popover = "manual";
        this.layer.showPopover();
      }
      // The content that the menu's place counts from begins below the window's bar, if it has one.
      const bar = document.querySelector("header")?.offsetHeight ?? 0;
      this.openList(menu.items, null, () => [menu.x, menu.y + bar]);
      this.layer.tabIndex = -1;
      this.takeKeys();
    }

    /**
     * The menu before this one may have only just given the keys to a frame. Until they are there this page
     * still counts as focused, and would lose them again at once.
     */
    private takeKeys(triesLeft = 50) {
      if (!this.layer.isConnected) return;
      const isGivingThem =
        document.hasFocus() && document.activeElement?.localName === "controlledframe";
      if (isGivingThem && triesLeft > 0) {
        setTimeout(() => this.takeKeys(triesLeft - 1), 10);
        return;
      }
      const [first] = menu.isByKey ? this.buttonsAt(0) : [];
      (first ?? this.layer).focus();
      window.addEventListener("blur", this.cancel);
      // Escape leaves that first, and nothing lies where it did.
      document.addEventListener("fullscreenchange", this.cancel);
    }

    private readonly cancel = () => this.end(null);

    private end(answer: MenuAnswer, pressedAt = Number.POSITIVE_INFINITY) {
      this.leave(answer);
      for (const key of this.typed) if (key.timeStamp > pressedAt) this.hostPage.keepKey(key);
      this.hostPage.focus(menu.pageId, false);
      this.layer.remove();
    }

    private leave(answer: MenuAnswer) {
      window.removeEventListener("blur", this.cancel);
      document.removeEventListener("fullscreenchange", this.cancel);
      this.choose(answer);
    }

    private openList(
      items: DrawnItem[],
      opener: HTMLElement | null,
      place: (list: HTMLElement) => [x: number, y: number],
    ) {
      const list = this.element("div", "");
      list.role = "menu";
      list.append(...items.map((item) => this.draw(item, this.open.length + 1)));
      this.layer.append(list);
      this.open.push({ list, opener });
      const [x, y] = place(list);
      list.style.left = `${Math.max(0, Math.min(x, innerWidth - list.offsetWidth))}px`;
      list.style.top = `${Math.max(0, Math.min(y, innerHeight - list.offsetHeight))}px`;
    }

    private closeFrom(level: number) {
      for (const { list, opener } of this.open.splice(level)) {
        list.remove();
        if (opener) opener.ariaExpanded = "false";
      }
    }

    private draw(item: DrawnItem, level: number): HTMLElement {
      if (item.type === "separator") return document.createElement("hr");
      const button = this.element("button", "");
      button.role = item.isChecked === undefined ? "menuitem" : "menuitemcheckbox";
      button.ariaHasPopup = String(!!item.items);
      button.ariaDisabled = String(!item.isEnabled);
      if (item.isChecked !== undefined) button.ariaChecked = String(item.isChecked);
      const label = this.element("span", "label");
      label.append(this.element("span", "", item.label));
      if (item.sublabel) label.append(this.element("span", "sublabel", item.sublabel));
      const mark = this.element("span", "mark", item.isChecked ? "✓" : "");
      button.append(mark, label, this.element("span", "keys", item.items ? "›" : item.keys));
      if (!item.isEnabled) return button;

      let isPointed = false;
      button.addEventListener("pointerleave", () => {
        isPointed = false;
      });
      // A resting pointer enters too, and where this page has last seen it: the frames keep its moves to themselves.
      button.addEventListener("pointermove", () => {
        if (isPointed) return;
        isPointed = true;
        button.focus();
        this.closeFrom(level);
        if (item.items) this.openBeside(item.items, button);
      });
      button.addEventListener("click", ({ timeStamp }) => {
        if (!item.items) return this.end(item.id, timeStamp);
        this.closeFrom(level);
        this.openBeside(item.items, button);
        this.buttonsAt(level)[0]?.focus();
      });
      return button;
    }

    private openBeside(items: DrawnItem[], opener: HTMLElement) {
      opener.ariaExpanded = "true";
      const { left, right, top } = opener.getBoundingClientRect();
      this.openList(items, opener, ({ offsetWidth }) => [
        right + offsetWidth > innerWidth ? left - offsetWidth : right,
        top - 5,
      ]);
    }

    private press(event: KeyboardEvent) {
      this.typed.push(event);
      const { key } = event;
      const focused = document.activeElement as HTMLElement;
      const at = this.open.findIndex(({ list }) => list.contains(focused));
      const level = Math.max(0, at);
      const buttons = this.buttonsAt(level);
      const index = buttons.indexOf(focused);
      const next = {
        ArrowDown: buttons[(index + 1) % buttons.length],
        ArrowUp: buttons.at(index < 0 ? -1 : index - 1),
        Home: buttons[0],
        End: buttons.at(-1),
        ArrowLeft: this.open[level]?.opener,
      }[key];
      // A letter leads to the next item that begins with it.
      const following = [...buttons.slice(index + 1), ...buttons.slice(0, index + 1)];
      const isNamed = (button: HTMLElement) =>
        button.querySelector(".label")?.textContent?.toLowerCase().startsWith(key.toLowerCase());
      if (key.length === 1 && key !== " ") following.find(isNamed)?.focus();
      if (key === "ArrowRight" && focused.ariaHasPopup === "true") focused.click();
      if (key === "ArrowLeft" && next) this.closeFrom(level);
      next?.focus();
      if (key === "Escape") this.end(null);
      // These choose the focused item; no other key may leave the menu.
      if (key !== "Enter" && key !== " ") event.preventDefault();
    }

    private buttonsAt(level: number): HTMLElement[] {
      const list = this.open[level]?.list;
      return Array.from(list?.querySelectorAll<HTMLElement>("button[aria-disabled=false]") ?? []);
    }

    private element(tag: string, className: string, text = ""): HTMLElement {
      const element = document.createElement(tag);
      element.className = className;
      element.textContent = text;
      return element;
    }
  }

  return new MenuLayer().choice;
}
