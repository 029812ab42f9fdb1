import type { WindowContent } from "../../contract.ts";
import type { ChromiumView } from "./view.ts";
import type { ChromiumWindow } from "./window.ts";

export class ChromiumContent implements WindowContent {
  readonly children: ChromiumView[] = [];

  constructor(private readonly window: ChromiumWindow) {}

  add(view: ChromiumView) {
    if (!this.window.views.has(view)) view.moveTo(this.window);
    this.takeOut(view);
    this.children.push(view);
    this.window.layout.change();
  }

  remove(view: ChromiumView) {
    if (!this.takeOut(view)) return;
    this.window.leavePage(view.page);
    this.window.layout.change();
  }

  private takeOut(view: ChromiumView): boolean {
    const index = this.children.indexOf(view);
    if (index >= 0) this.children.splice(index, 1);
    return index >= 0;
  }
}
