/*
 * Holds the texts that the shell shows by itself and hands them over in the user's language. The
 * table keeps message descriptors, not finished strings: `msg` only marks a text for translation,
 * and `translate` makes words of it when the labels are built. The full set is sent at the start
 * and again after each change of the locale, until the returned disposer is called. The keys reach
 * the shell unchanged, so they are part of what both sides agree on.
 */
import { msg } from "@lingui/core/macro";
import { reaction } from "mobx";
import { translate } from "../../../locale/i18n.ts";
import type {} from "../../../types/shell-bridge.ts";
import type { LocaleStore } from "../../ground/locale/locale-store.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";

/** What the shell says itself: in the menus of web pages and extensions, in dialogs and notices. It puts words of its own in place of "%s". */
const CONTEXT_MENU_LABELS = {
  ctrl: msg`Ctrl`,
  undo: msg`Undo`,
  redo: msg`Redo`,
  cut: msg`Cut`,
  copy: msg`Copy`,
  paste: msg`Paste`,
  pasteAndMatchStyle: msg`Paste and match style`,
  selectAll: msg`Select all`,
  openLinkInNewTab: msg`Open link in new tab`,
  copyEmailAddress: msg`Copy email address`,
  copyLinkAddress: msg`Copy link address`,
  saveLinkAs: msg`Save link as…`,
  openImageInNewTab: msg`Open image in new tab`,
  saveImageAs: msg`Save image as…`,
  copyImage: msg`Copy image`,
  copyImageAddress: msg`Copy image address`,
  loop: msg`Loop`,
  showControls: msg`Show controls`,
  openVideoInNewTab: msg`Open video in new tab`,
  saveVideoAs: msg`Save video as…`,
  copyVideoAddress: msg`Copy video address`,
  openAudioInNewTab: msg`Open audio in new tab`,
  saveAudioAs: msg`Save audio as…`,
  copyAudioAddress: msg`Copy audio address`,
  back: msg`Back`,
  forward: msg`Forward`,
  reload: msg`Reload`,
  emojiAndSymbols: msg`Emoji & symbols`,
  searchGoogleFor: msg`Search Google for "%s"`,
  savePageAs: msg`Save page as…`,
  webPage: msg`Web page`,
  viewPageSource: msg`View page source`,
  inspectElement: msg`Inspect element`,
  visitSite: msg`Visit %s`,
  manageExtension: msg`Manage extension`,
  unpinExtension: msg`Unpin`,
  resetExtensionData: msg`Reset data`,
  removeExtension: msg`Remove extension`,
  ok: msg`OK`,
  cancel: msg`Cancel`,
  dontAskAgain: msg`Don't ask again`,
  close: msg`Close`,
  save: msg`Save`,
  siteOpensProgram: msg`%s wants to open another program:`,
  linkOpensProgram: msg`This link opens another program:`,
  siteOpensLink: msg`%s wants to open this in Tovane:`,
  open: msg`Open`,
  appWantsDevices: msg`This app wants to use your camera and microphone.`,
  appWantsPlace: msg`This app wants to know where you are.`,
  allow: msg`Allow`,
  reloadPostsAgain: msg`To load this page again, %s has to get what you sent once more. That may repeat an order or a payment.`,
  sendAgain: msg`Send again`,
  leavePage: msg`Leave this page?`,
  typedMayBeLost: msg`What you have typed there may be lost.`,
  leave: msg`Leave`,
  selectFolder: msg`Select folder to mount`,
  selectFile: msg`Select file`,
  couldNotSaveToSpace: msg`Could not save to space`,
  signIn: msg`Sign in`,
  username: msg`Username`,
  password: msg`Password`,
  siteWantsSignIn: msg`%s asks you to sign in.`,
  proxyWantsSignIn: msg`The proxy %s asks you to sign in.`,
  signedIn: msg`Signed in. You can return to Tovane.`,
  notSignedIn: msg`Sign-in was not completed. You can return to Tovane.`,
  updateCheckFailed: msg`Tovane could not check for updates. Try again later.`,
  reinstallFrom: msg`This Tovane install cannot update itself. Reinstall from %s.`,
  noUpdateFeed: msg`This build of Tovane has no update feed.`,
};

/** The shell has no catalogues, so the page sends it the texts in the user's language. */
export function pushContextMenuLabels(locale: LocaleStore): Disposer | null {
  const menu = window.tovane?.menu;
  // Without a shell, or with one whose menu takes no labels, nothing is watched and the caller
  // gets null in place of a disposer.
  if (!menu?.setContextMenuLabels) return null;
  // Only the first function is tracked by MobX, so `currentLocale` alone triggers a push; what
  // `translate` reads in the second does not. The new language therefore has to be ready for
  // `translate` when `currentLocale` changes. Without `fireImmediately` the shell would get no
  // labels until the user switched languages.
  return reaction(
    () => locale.currentLocale,
    () => menu.setContextMenuLabels?.(buildContextMenuLabels()),
    { fireImmediately: true },
  );
}

/**
 * Translates anew on each call, so the result belongs to the language of that moment. "%s" is
 * passed on as it stands: in English, `searchGoogleFor` arrives as `Search Google for "%s"`.
 */
function buildContextMenuLabels(): Record<string, string> {
  const labels = Object.entries(CONTEXT_MENU_LABELS);
  return Object.fromEntries(labels.map(([key, message]) => [key, translate(message)]));
}
