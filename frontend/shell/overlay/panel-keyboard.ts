import type { WebContents } from "#platform/desktop/contract.ts";
import type { TypedKey } from "#shared/types/typed-keys.ts";
import type { Shell } from "../shell.ts";
import type { ShellWindow } from "../windows/shell-window.ts";

/** By which a page gets what was typed for it while another page still had the keyboard. */
export const TYPED_KEYS_CHANNEL = "overlay:typedKeys";

/** Lends the keyboard of a window to its panels, and gives it back to the page that had it last. */
export class PanelKeyboard {
  private lastOwner: WebContents | null = null;

  constructor(
    private readonly shell: Shell,
    private readonly shellWindow: ShellWindow,
  ) {}

  /** For each page of the window but that of the panels. */
  follow(page: WebContents) {
    page.on("focus", () => {
      this.lastOwner = page;
    });
  }

  lendTo(panels: WebContents) {
    panels.focus();
    // Only the client has kept what was typed since then, and sends that as it loses the keyboard.
    if (this.owner !== this.client) panels.send(TYPED_KEYS_CHANNEL, []);
  }

  /** Whoever has gone on to another page stays there. */
  takeBackFrom(panels: WebContents) {
    const { windows } = this.shell.host;
    const focused = windows.focusedPage();
    const isHere = focused && windows.of(focused) === this.shellWindow.window;
    if (!isHere || focused === panels) this.owner.focus();
  }

  /** What was typed in a page after it had given up the keyboard goes after that. */
  passOn(keys: TypedKey[], sender: WebContents, panels: WebContents) {
    const target = sender === panels ? this.owner : panels;
    if (target === panels || target === this.client) target.send(TYPED_KEYS_CHANNEL, keys);
    else target.insertText(keys.map(({ key }) => (key.length === 1 ? key : "")).join(""));
  }

  private get client(): WebContents {
    return this.shellWindow.window.page;
  }

  /** The page that has the keyboard whenever no panel does. */
  private get owner(): WebContents {
    return this.lastOwner && !this.lastOwner.isDestroyed() ? this.lastOwner : this.client;
  }
}
