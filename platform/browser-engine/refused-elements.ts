import type { PageRequest, WebContents } from "#platform/desktop/contract.ts";
import { hideElements } from "./beside/hide-elements.ts";
import { scriptOf } from "./beside/script-of.ts";

/** A page asks for many at once, and for some before it has made their elements. */
const collectMs = 200;

/** Without it a broken picture or an empty frame would stand in the place of each ad. */
export class RefusedElements {
  private readonly waiting = new Map<WebContents, string[]>();

  hide({ page, type, url }: PageRequest) {
    if (type !== "image" && type !== "document") return;
    const urls = this.waiting.get(page);
    if (urls) return void urls.push(url);
    this.waiting.set(page, [url]);
    setTimeout(() => this.hideIn(page), collectMs).unref();
  }

  private async hideIn(page: WebContents) {
    const script = scriptOf(hideElements, this.waiting.get(page) ?? []);
    this.waiting.delete(page);
    if (page.isDestroyed()) return;
    const frames = await page.frames().catch(() => []);
    // A frame that has gone meanwhile shows nothing any more.
    for (const frame of frames) frame.executeJavaScript(script).catch(() => {});
  }
}
