import type { PageDebugger, WebContents } from "#platform/desktop/contract.ts";

/** Chromium's own protocol of a page, for what the host has no words of its own for. */
export function protocolOf(page: WebContents): PageDebugger {
  if (!page.debugger.isAttached()) page.debugger.attach();
  return page.debugger;
}
