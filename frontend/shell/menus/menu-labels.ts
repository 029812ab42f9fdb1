/*
 * Keeps the shell's own texts: English defaults, overlaid with what a page sends. `replace` takes
 * in the page's texts, and the other members read whatever is current at the call. A menu or
 * dialog that already took its texts keeps the old ones until it is given new ones.
 */
import type { DialogTexts } from "#platform/desktop/contract.ts";
import { isRecord } from "#shared/json.ts";

/**
 * The keys are the whole vocabulary, as `MenuLabel` is derived from them. A "%s" marks where a
 * method below puts a host, an address or search words; `of` returns it unfilled.
 */
const defaults = {
  ctrl: "Ctrl",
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
  ok: "OK",
  cancel: "Cancel",
  dontAskAgain: "Don't ask again",
  close: "Close",
  save: "Save",
  siteOpensProgram: "%s wants to open another program:",
  linkOpensProgram: "This link opens another program:",
  siteOpensLink: "%s wants to open this in Tovane:",
  open: "Open",
  appWantsDevices: "This app wants to use your camera and microphone.",
  appWantsPlace: "This app wants to know where you are.",
  allow: "Allow",
  reloadPostsAgain:
    "To load this page again, %s has to get what you sent once more. That may repeat an order or a payment.",
  sendAgain: "Send again",
  leavePage: "Leave this page?",
  typedMayBeLost: "What you have typed there may be lost.",
  leave: "Leave",
  selectFolder: "Select folder to mount",
  selectFile: "Select file",
  couldNotSaveToSpace: "Could not save to space",
  signIn: "Sign in",
  username: "Username",
  password: "Password",
  siteWantsSignIn: "%s asks you to sign in.",
  proxyWantsSignIn: "The proxy %s asks you to sign in.",
  signedIn: "Signed in. You can return to Tovane.",
  notSignedIn: "Sign-in was not completed. You can return to Tovane.",
  updateCheckFailed: "Tovane could not check for updates. Try again later.",
  reinstallFrom: "This Tovane install cannot update itself. Reinstall from %s.",
  noUpdateFeed: "This build of Tovane has no update feed.",
};

export type MenuLabel = keyof typeof defaults;

/** What the shell says itself, in menus and elsewhere. It has no catalogues, so pages send it their texts. */
export class MenuLabels {
  /**
   * At first this is the defaults object itself, so it must be replaced and not written to, or the
   * fallbacks would change too.
   */
  private labels = defaults;

  of(name: MenuLabel): string {
    return this.labels[name];
  }

  /**
   * Hands out the current object. A later `replace` makes another one, so whoever holds this has
   * to be given the new one, as `registerMenuRoutes` does.
   */
  get dialogTexts(): DialogTexts {
    return this.labels;
  }

  /** With the words that are to be searched for. */
  searchGoogleForLabel(display: string): string {
    // A function and not the text itself, because `replace` reads "$&" and the like in a
    // replacement string as patterns. Searching for "a$&b" would otherwise show "a%sb". Only the
    // first "%s" is filled.
    return this.labels.searchGoogleFor.replace("%s", () => display);
  }

  reinstallFromLabel(address: string): string {
    return this.labels.reinstallFrom.replace("%s", () => address);
  }

  visitSiteLabel(host: string): string {
    return this.labels.visitSite.replace("%s", () => host);
  }

  siteOpensProgramLabel(host: string): string {
    return this.labels.siteOpensProgram.replace("%s", () => host);
  }

  siteOpensLinkLabel(host: string): string {
    return this.labels.siteOpensLink.replace("%s", () => host);
  }

  postAgainLabel(host: string): string {
    return this.labels.reloadPostsAgain.replace("%s", () => host);
  }

  /**
   * Starts from the defaults each time and not from the current labels: after `{ paste: "Einfügen"
   * }`, a call with `{ cancel: "Abbrechen" }` brings back "Paste". Anything that is not a record
   * leaves the labels as they were.
   */
  replace(labels: unknown) {
    if (!isRecord(labels)) return;
    // An empty or non-string text would otherwise cover the default: `{ cut: "" }` still shows
    // "Cut".
    const isText = ([, text]: [string, unknown]) => typeof text === "string" && text !== "";
    this.labels = { ...defaults, ...Object.fromEntries(Object.entries(labels).filter(isText)) };
  }
}
