import type { ChromiumHost } from "./host.ts";
import type { ChromiumPage } from "./page.ts";

/** Chromium's developer tools for one page, in a window of their own. */
export class PageTools {
  isOpen = false;
  private id: string | null = null;

  constructor(
    private readonly host: ChromiumHost,
    private readonly page: ChromiumPage,
  ) {}

  /** Tools that are open already change to the panel. */
  async open(panelId: string) {
    const wasOpen = this.isOpen;
    this.isOpen = true;
    await this.page.target.session;
    const browser = await this.host.browser;
    const id = await browser.openDevTools(this.page.target.id, panelId);
    if (wasOpen) return;
    this.id = id;
    this.page.fire("devtools-opened");
    await browser.targetClosed(id);
    this.isOpen = false;
    this.id = null;
    this.page.fire("devtools-closed");
  }

  async close() {
    if (this.id) (await this.host.browser).closeTarget(this.id);
  }
}
