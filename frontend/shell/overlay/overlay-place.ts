import type { Rect, View, WindowContent } from "#platform/desktop/contract.ts";
import type { OverlayHostBounds } from "#shared/types/overlay.ts";
import type { Shell } from "../shell.ts";
import { primePointerIn } from "../views/prime-pointer.ts";
import type { ShellWindow } from "../windows/shell-window.ts";
import type { ViewPlace } from "./tracked-panels.ts";

const transparent = "#00000000";
const nowhere: Rect = { x: 0, y: 0, width: 0, height: 0 };
const frameMs = 16;

/**
 * Keeps the view of the panels above all others and no larger than they need. Without any it is not in the window,
 * where it would take every click.
 */
export class OverlayPlace {
  private last: ViewPlace = { bounds: nowhere, takesPointer: null };
  private sentBounds = "";
  private cancelPriming: (() => void) | null = null;

  constructor(
    private readonly shell: Shell,
    private readonly shellWindow: ShellWindow,
    private readonly view: View,
    /** The page places what it draws by it. */
    private readonly tellBounds: (bounds: OverlayHostBounds) => void,
  ) {
    view.setBackgroundColor(transparent);
    view.setBounds(nowhere);
    this.content.add(view);
  }

  get isCollapsed(): boolean {
    return this.last.bounds.width === 0;
  }

  get hostBounds(): OverlayHostBounds {
    const { width, height } = this.shellWindow.window.getContentBounds();
    return { view: this.last.bounds, window: { x: 0, y: 0, width, height } };
  }

  moveTo(place: ViewPlace) {
    const { last, view } = this;
    this.last = place;
    if (!isSame(last.bounds, place.bounds)) view.setBounds(place.bounds);
    if (!isSame(last.takesPointer, place.takesPointer)) {
      const rects = place.takesPointer;
      view.setTakesPointer(rects?.length !== 0);
      view.setClip(rects?.length ? rects : null);
    }
    this.report();
    this.bringToFront();
    // What it has covered never saw the pointer come.
    if (isFull(last) && !isFull(place)) this.shellWindow.primePointerUnderCursor();
  }

  collapse() {
    if (this.isCollapsed && !this.content.children.includes(this.view)) return;
    this.last = { bounds: nowhere, takesPointer: null };
    this.view.setBounds(nowhere);
    this.view.setTakesPointer(true);
    this.view.setClip(null);
    this.content.remove(this.view);
    this.report();
    this.shellWindow.primePointerUnderCursor();
  }

  /** A view that is put in anew lies on top. Where it does already, nothing is touched. */
  bringToFront() {
    if (this.content.children.at(-1) !== this.view) this.content.add(this.view);
  }

  /** A panel that opens under a resting pointer would show no hover. Its content may come a frame later. */
  primePointer(isWanted: () => boolean) {
    const { clock, host } = this.shell;
    const prime = () => {
      if (isWanted()) primePointerIn(host.screen, this.shellWindow.window, this.view);
    };
    this.cancelPriming?.();
    this.cancelPriming = clock.after(frameMs, () => {
      prime();
      this.cancelPriming = clock.after(frameMs, prime);
    });
  }

  close() {
    this.cancelPriming?.();
  }

  private get content(): WindowContent {
    return this.shellWindow.window.content;
  }

  private report() {
    const { hostBounds } = this;
    if (this.sentBounds === JSON.stringify(hostBounds)) return;
    this.sentBounds = JSON.stringify(hostBounds);
    this.tellBounds(hostBounds);
  }
}

function isFull({ bounds, takesPointer }: ViewPlace): boolean {
  return bounds.width > 0 && takesPointer === null;
}

function isSame(a: unknown, b: unknown): boolean {
  return JSON.stringify(a) === JSON.stringify(b);
}
