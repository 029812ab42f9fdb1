import { isRecord } from "#shared/json.ts";

const defaults = {
  undo: "Undo",
  redo: "Redo",
  cut: "Cut",
  copy: "Copy",
  paste: "Paste",
  pasteAndMatchStyle: "Paste and match style",
  selectAll: "Select all",
  openLinkInNewTab: "Open link in new tab",
  copyEmailAddress: "Copy email address",
  copyLinkAddress: "Copy link address",
  saveLinkAs: "Save link as…",
  openImageInNewTab: "Open image in new tab",
  saveImageAs: "Save image as…",
  copyImage: "Copy image",
  copyImageAddress: "Copy image address",
  loop: "Loop",
  showControls: "Show controls",
  openVideoInNewTab: "Open video in new tab",
  saveVideoAs: "Save video as…",
  copyVideoAddress: "Copy video address",
  pictureInPicture: "Picture in picture",
  openAudioInNewTab: "Open audio in new tab",
  saveAudioAs: "Save audio as…",
  copyAudioAddress: "Copy audio address",
  back: "Back",
  forward: "Forward",
  reload: "Reload",
  emojiAndSymbols: "Emoji & symbols",
  searchGoogleFor: 'Search Google for "%s"',
  savePageAs: "Save page as…",
  webPage: "Web page",
  viewPageSource: "View page source",
  inspectElement: "Inspect element",
  visitSite: "Visit %s",
  manageExtension: "Manage extension",
  unpinExtension: "Unpin",
  resetExtensionData: "Reset data",
  removeExtension: "Remove extension",
};

export type MenuLabel = keyof typeof defaults;

/** The texts of the menus that the shell makes itself. It has no catalogues, so pages send it theirs. */
export class MenuLabels {
  private labels = defaults;

  of(name: MenuLabel): string {
    return this.labels[name];
  }

  /** With the words that are to be searched for. */
  searchGoogleForLabel(display: string): string {
    return this.labels.searchGoogleFor.replace("%s", () => display);
  }

  visitSiteLabel(host: string): string {
    return this.labels.visitSite.replace("%s", () => host);
  }

  replace(labels: unknown) {
    if (!isRecord(labels)) return;
    const isText = ([, text]: [string, unknown]) => typeof text === "string" && text !== "";
    this.labels = { ...defaults, ...Object.fromEntries(Object.entries(labels).filter(isText)) };
  }
}
