import { join } from "node:path";
import type {
  ContextMenuDetails,
  MenuItem,
  View,
  WebContents,
} from "#platform/desktop/contract.ts";
import { webSearchUrl } from "#shared/url/web-search.ts";
import { routeShellUrl } from "../links/url-routing.ts";
import { joinGroups, MenuEntries } from "../menus/menu-entries.ts";
import type { MenuLabel } from "../menus/menu-labels.ts";
import type { Shell } from "../shell.ts";
import { serviceUrl } from "../windows/loading/shell-page-url.ts";
import { contextOf, type TabPlacement } from "./tab-placements.ts";

const longestShownSelection = 30;

/** Of a file's name, in letters that may take four bytes each. */
const longestTitle = 50;

const mediaLabels = {
  video: ["openVideoInNewTab", "saveVideoAs", "copyVideoAddress"],
  audio: ["openAudioInNewTab", "saveAudioAs", "copyAudioAddress"],
} as const;

/** What a right click in a web page offers. */
export function showBrowserContextMenu(
  shell: Shell,
  placement: TabPlacement,
  view: View,
  details: ContextMenuDetails,
) {
  const { window } = placement.shellWindow;
  const { x, y } = view.getBounds();
  const zoom = view.page.getZoom();
  shell.host.menus.popup({
    items: new BrowserContextMenu(shell, placement, view.page, details).items,
    window,
    x: Math.round(x + details.x * zoom),
    y: Math.round(y + details.y * zoom),
    isByKey: details.isByKey,
  });
}

class BrowserContextMenu {
  private readonly entries: MenuEntries;

  constructor(
    private readonly shell: Shell,
    private readonly placement: TabPlacement,
    private readonly page: WebContents,
    private readonly details: ContextMenuDetails,
  ) {
    this.entries = new MenuEntries(shell.menuLabels, shell.host.system);
  }

  get items(): MenuItem[] {
    const groups = [
      this.linkGroup,
      this.imageGroup,
      ...this.mediaGroups,
      this.navigationGroup,
      ...this.editGroups,
      this.selectionGroup,
      this.pageGroup,
      this.extensionGroup,
      [
        this.entries.of("inspectElement", () =>
          this.page.inspectElement(this.details.x, this.details.y),
        ),
      ],
    ];
    return joinGroups(groups).map((item) => this.whilePageLives(item));
  }

  private get linkGroup(): MenuItem[] {
    const { linkURL } = this.details;
    if (!linkURL) return [];
    const { links, environment } = this.shell;
    const route = routeShellUrl(linkURL, environment.protocolScheme);
    const { window } = this.placement.shellWindow;
    return [
      {
        ...this.entries.of("openLinkInNewTab", () =>
          route === "client" ? links.routeIncomingUrl(linkURL, window) : this.open(linkURL, false),
        ),
        enabled: route === "client" || route === "tab",
      },
      this.entries.copyingLink(linkURL),
      { ...this.saving("saveLinkAs", linkURL), enabled: /^(https?|data|blob):/.test(linkURL) },
    ];
  }

  private get imageGroup(): MenuItem[] {
    const { mediaType, srcURL, x, y } = this.details;
    if (mediaType !== "image" || !srcURL) return [];
    return [
      this.opening("openImageInNewTab", srcURL),
      this.saving("saveImageAs", srcURL),
      this.entries.attempting("copyImage", () => this.page.copyImageAt(x, y)),
      this.entries.copying("copyImageAddress", srcURL),
    ];
  }

  private get mediaGroups(): MenuItem[][] {
    const { mediaType, srcURL, mediaFlags } = this.details;
    if ((mediaType !== "video" && mediaType !== "audio") || !srcURL) return [];
    const [open, save, copy] = mediaLabels[mediaType];
    return [
      [
        ...(mediaFlags?.canLoop ? [this.switching("loop", "loop", mediaFlags.isLooping)] : []),
        ...(mediaFlags?.canToggleControls
          ? [this.switching("showControls", "controls", mediaFlags.isControlsVisible)]
          : []),
      ],
      [this.opening(open, srcURL), this.saving(save, srcURL), this.entries.copying(copy, srcURL)],
    ];
  }

  private get navigationGroup(): MenuItem[] {
    const { engine } = this.shell.browser;
    const { browserTabId } = this.placement;
    const status = this.shell.browser.getTabStatus(browserTabId);
    const moving = (name: "back" | "forward" | "reload", enabled = true): MenuItem => ({
      ...this.entries.of(name, () => void engine.navigation[name](contextOf(this.placement))),
      enabled,
    });
    return [
      moving("back", status?.canGoBack),
      moving("forward", status?.canGoForward),
      moving("reload"),
    ];
  }

  private get editGroups(): MenuItem[][] {
    if (!this.details.isEditable) return [];
    const { host, environment } = this.shell;
    const emoji = this.entries.of("emojiAndSymbols", () => host.system.showEmojiPanel());
    return [...this.entries.editGroups, environment.platform === "linux" ? [] : [emoji]];
  }

  private get selectionGroup(): MenuItem[] {
    const { isEditable, selectionText } = this.details;
    if (isEditable || !selectionText) return [];
    const text = selectionText.trim();
    return [
      this.entries.edit("copy"),
      ...(text ? [this.searching(text)] : []),
      this.entries.edit("selectAll"),
    ];
  }

  private get pageGroup(): MenuItem[] {
    const { linkURL, mediaType, isEditable, selectionText } = this.details;
    if (linkURL || mediaType !== "none" || isEditable || selectionText) return [];
    const url = this.page.getURL();
    return [
      this.entries.attempting("savePageAs", () => this.savePage()),
      {
        ...this.opening("viewPageSource", `view-source:${url}`),
        enabled: /^https?:/.test(url),
      },
    ];
  }

  /** What extensions offer for what was clicked. */
  private get extensionGroup(): MenuItem[] {
    const { partition, browserTabId } = this.placement;
    const { browser } = this.shell;
    if (!browser.extensionPartitions.includes(partition)) return [];
    const { extensions } = browser.engine;
    const { contextMenus } = extensions.runtimeHandle(partition);
    const clicked = { browserTabId, details: this.details };
    return extensions
      .listPartition(partition)
      .flatMap(({ extensionId }) =>
        contextMenus.template(extensionId, { filterItem: () => true, clicked }),
      );
  }

  private searching(text: string): MenuItem {
    const { menuLabels, environment } = this.shell;
    const letters = [...text];
    const isLong = letters.length > longestShownSelection;
    const shown = isLong ? `${letters.slice(0, longestShownSelection).join("")}…` : text;
    return {
      label: menuLabels.searchGoogleForLabel(shown),
      click: () => this.open(webSearchUrl(text, serviceUrl(environment))),
    };
  }

  private opening(name: MenuLabel, url: string, activate = true): MenuItem {
    return this.entries.of(name, () => this.open(url, activate));
  }

  /** The client tells of files that are on their way, and asks what becomes of them. */
  private saving(name: MenuLabel, url: string): MenuItem {
    return this.entries.attempting(name, () => this.page.saveURL(url, this.details.frameURL));
  }

  private switching(name: MenuLabel, property: "loop" | "controls", isOn: boolean): MenuItem {
    const change = async () => {
      const { mediaType, srcURL } = this.details;
      const script = `for (const media of document.querySelectorAll(${JSON.stringify(mediaType)}))
        if (media.currentSrc === ${JSON.stringify(srcURL)}) media.${property} = ${!isOn}`;
      const frames = await this.page.frames();
      await Promise.all(frames.map((frame) => frame.executeJavaScript(script)));
    };
    return { ...this.entries.attempting(name, change), type: "checkbox", checked: isOn };
  }

  private open(url: string, activate?: boolean) {
    const { browserTabs } = this.placement.shellWindow;
    browserTabs.openBeside(this.placement, url, activate);
  }

  private async savePage() {
    const { dialogs, app } = this.shell.host;
    const defaultPath = join(app.getPath("downloads"), `${fileNameOf(this.page.getTitle())}.mhtml`);
    const filters = [{ name: this.shell.menuLabels.of("webPage"), extensions: ["mhtml"] }];
    const { window } = this.placement.shellWindow;
    const { filePath } = await dialogs.save(window, { defaultPath, filters });
    if (filePath && !this.page.isDestroyed()) await this.page.savePage(filePath);
  }

  /** It may go while its menu is open. */
  private whilePageLives({ click, ...item }: MenuItem): MenuItem {
    return { ...item, click: click && (() => !this.page.isDestroyed() && click()) };
  }
}

/** Sites choose their titles, which may name folders or have letters that no disk takes. */
function fileNameOf(title: string): string {
  const allowed = title.replace(/[\p{Cc}/\\:*?"<>|]+/gu, "-").replace(/^[\s.]+/, "");
  return [...allowed].slice(0, longestTitle).join("").trim() || "page";
}
