/*
 * Shows an extension's popup page and closes it when its time is over. The page is created and
 * loaded at once but stays out of the window until its script has told a size; later sizes only
 * move its bounds. Closing can start from the page, the window, the focus reconciler or the owner,
 * and all of these meet in `close`, which runs once. An instance can't be used again after that.
 */
import type { InstalledExtension } from "#platform/browser-engine/contract.ts";
import type { Rect, Size, View } from "#platform/desktop/contract.ts";
import { Disposers } from "#shared/runtime/ground/stores/disposers.ts";
import type { TabPlacement } from "../browser/tab-placements.ts";
import type { Shell } from "../shell.ts";
import { createExtensionView } from "./extension-view.ts";
import { closeScript, type PopupWord, popupRadius, popupScript } from "./popup-scripts.ts";

const largest: Size = { width: 800, height: 600 };
/**
 * Both the least side of a popup and the height up to which a page counts as still empty.
 */
const smallest = 25;

/** Between the popup and its button, and the edges of the window. */
const gap = 4;

/** Many draw themselves a moment after their document has come. */
const emptyMs = 150;

interface PopupRequest {
  placement: TabPlacement;
  extension: InstalledExtension;
  url: string;
  /** The button, in the window's page. */
  anchor: Rect;
  /**
   * Called once, just before the view is added to the window. A popup that closes earlier never
   * calls it.
   */
  onShow(): void;
  onClose(): void;
}

/** What an extension shows below its button, for as long as the user is at it. */
export class ExtensionPopup {
  private readonly view: View;
  private readonly disposers = new Disposers();
  private size: Size | null = null;
  private isShown = false;
  private isClosed = false;

  constructor(
    private readonly shell: Shell,
    private readonly request: PopupRequest,
  ) {
    const { placement, extension, url } = request;
    const { shellWindow } = placement;
    this.view = createExtensionView(shell, placement, extension, {
      role: "extension-popup",
      mainWorldScripts: [closeScript],
      besideScripts: [popupScript],
    });
    this.view.setCornerRadius(popupRadius);
    const { page } = this.view;
    this.disposers.add(
      page.on("told", (text) => this.take(JSON.parse(text))),
      // Another window has removed the extension.
      page.on("did-fail-load", (_, __, ___, isMainFrame) => isMainFrame && this.close()),
      page.on("destroyed", () => this.close()),
      page.on("render-process-gone", () => this.close()),
      // Its button is elsewhere by then.
      shellWindow.window.on("resize", () => this.close()),
      shellWindow.keys.follow(page, "browser"),
    );
    page.loadURL(url).catch(() => this.close());
  }

  close() {
    // Closing the page can itself report that it is destroyed, which leads back here. The flag is
    // set first, so the owner hears of it only once.
    if (this.isClosed) return;
    this.isClosed = true;
    // Listeners and waiting timers go before the page does, so none of them can show a popup that
    // has ended.
    this.disposers.dispose();
    this.request.onClose();
    if (!this.view.page.isDestroyed()) this.view.page.close();
  }

  private take(word: PopupWord) {
    if (word.type === "close") return this.close();
    const { width, height, isCanvasDark } = word;
    this.size = { width, height };
    this.view.setBackgroundColor(isCanvasDark ? "#FF121212" : "#FFFFFFFF");
    // A height of 200 shows at once, while 10 waits 150 ms for the page to draw itself. Once
    // shown, every new size applies immediately, even a small one.
    if (this.isShown || height > smallest) return this.show();
    this.disposers.add(this.shell.clock.after(emptyMs, () => this.show()));
  }

  private show() {
    const { placement, anchor } = this.request;
    const { window, focusReconciler } = placement.shellWindow;
    if (!this.size) return;
    this.view.setBounds(placeOf(anchor, this.size, window.getContentBounds()));
    // From here on everything happens only the first time; a later call has just moved the bounds.
    if (this.isShown) return;
    this.isShown = true;
    this.request.onShow();
    placement.shellWindow.addContentChild(this.view);
    this.disposers.add(
      focusReconciler.openExtensionPopup(this.view.page, placement.browserTabId, () =>
        this.close(),
      ),
    );
  }
}

/** Below the button and as far right as that, but within the window. */
export function placeOf(button: Rect, content: Size, window: Size): Rect {
  // The lower limit wins when the two cross, so in a tiny window a popup keeps its 25 pixels even
  // if it then reaches past the edge.
  const within = (wish: number, least: number, most: number) =>
    Math.round(Math.max(least, Math.min(wish, most)));
  const y = Math.round(button.y + button.height + gap);
  const width = within(content.width, smallest, Math.min(largest.width, window.width - 2 * gap));
  const height = within(
    content.height,
    smallest,
    Math.min(largest.height, window.height - y - gap),
  );
  // The right edges are aligned first and the result is then kept inside. A button at x 10 with
  // width 28 and a popup of 300 give -262, which becomes 4.
  const x = within(button.x + button.width - width, gap, window.width - width - gap);
  return { x, y, width, height };
}
