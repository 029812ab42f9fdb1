import type { InstalledExtension } from "#platform/browser-engine/contract.ts";
import type { PageOptions, View } from "#platform/desktop/contract.ts";
import { isTovaneOpenUrl } from "#shared/url/deep-link.ts";
import { fromPageUrl } from "#shared/url/scheme-url.ts";
import type { TabPlacement } from "../browser/tab-placements.ts";
import { offerPageMenu } from "../menus/page-menu.ts";
import type { Shell } from "../shell.ts";
import { saveDownloads } from "../windows/save-downloads.ts";

/** For a page of an extension that lies in the window of a tab. Whatever it leads to opens as a tab beside that one. */
export function createExtensionView(
  shell: Shell,
  placement: TabPlacement,
  { extensionId, name }: InstalledExtension,
  options: Pick<PageOptions, "role" | "mainWorldScripts" | "besideScripts">,
): View {
  const { partition, shellWindow } = placement;
  const view = shell.host.windows.createView(shellWindow.window, {
    partition,
    asksInPlace: true,
    isOrdinary: true,
    ...options,
  });
  const { page } = view;
  page.setName(name);
  // The tab may have gone to another window by then.
  const openElsewhere = (pageUrl: string, isActive = true) => {
    const url = fromPageUrl(pageUrl);
    const { browserTabs } = placement.shellWindow;
    const isPage = /^(https?|chrome-extension):/.test(url) && !isTovaneOpenUrl(url);
    if (isPage) browserTabs.openBeside(placement, url, isActive);
    else placement.shellWindow._openUrl(url, undefined, page.getURL());
  };
  page.setWindowOpenHandler(({ url, isPressed, disposition }) => {
    if (isPressed) openElsewhere(url, disposition !== "background-tab");
    return "deny";
  });
  page.on("will-frame-navigate", ({ url, isMainFrame, isPressed }, prevent) => {
    const isOwn = fromPageUrl(url).startsWith(extensionPageUrl(extensionId, ""));
    if (isOwn || (!isMainFrame && /^https?:/.test(url))) return;
    prevent();
    if (isPressed) openElsewhere(url);
  });
  offerPageMenu(shell, page, () => view.getBounds());
  saveDownloads(page, shellWindow.window.page, shell);
  return view;
}

/** The address of a file of an extension that runs. */
export function extensionPageUrl(extensionId: string, path: string): string {
  return `chrome-extension://${extensionId}/${path.replace(/^\/+/, "")}`;
}
