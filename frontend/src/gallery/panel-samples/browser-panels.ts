/*
 * Sample fields for the panels around the browser: saved logins, bookmarks, extensions, the
 * incognito text and the suggestions of the address bar. Base objects describe one plain case, and
 * the map at the end spreads them into named variants, with the overrides written after the spread
 * so that they win. Pictures come from the shared sample picture and the incognito texts from the
 * browser tab's own function, so these two are not written out again here.
 */
import type { OmniboxSuggestion } from "#shared/runtime/browser/omnibox/suggestion.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import type { AutofillOverlay } from "../../overlay/browser/autofill-overlay.tsx";
import type { BookmarkEdit } from "../../overlay/browser/bookmark-edit.tsx";
import type { ExtensionInstall } from "../../overlay/browser/extension-install.tsx";
import type { ExtensionsMenu } from "../../overlay/browser/extensions-menu.tsx";
import type { IncognitoInfo } from "../../overlay/browser/incognito-info.tsx";
import type { OmniboxSuggestions } from "../../overlay/browser/omnibox-suggestions.tsx";
import { incognitoInfoTexts } from "../../tabs/browser/incognito-texts.ts";
import { samplePicture } from "../sample-picture.ts";
import { panelSample } from "./panel-sample.ts";

/**
 * A folder has a null url and isFolder set. The page variant therefore has to override both, not
 * just the title.
 */
const folder = { mode: "create", title: "", url: null, isFolder: true, busy: false } as const;

/**
 * The plain case: no icon, not pinned, and no access to the current site until a click. An entry
 * that changes siteAccessMode below also sets currentSiteAllowed, so that the two agree.
 */
const extension = {
  title: "Read aloud",
  iconUrl: null,
  hasPopup: true,
  pinned: false,
  siteAccessMode: "on-click",
  currentSiteAllowed: false,
} as const;

/**
 * The rows differ in one trait or a few: the first is pinned, Dictionary has an icon, the keys
 * entry has no popup, and the last has a title too long for a narrow menu. The ids are distinct
 * and are given per row, since the base has none.
 */
const extensions = [
  { ...extension, browserExtensionId: "read", pinned: true },
  {
    ...extension,
    browserExtensionId: "dictionary",
    title: "Dictionary",
    iconUrl: samplePicture,
    siteAccessMode: "this-site",
    currentSiteAllowed: true,
  },
  {
    ...extension,
    browserExtensionId: "colours",
    title: "Colours of the page",
    siteAccessMode: "all-sites",
    currentSiteAllowed: true,
  },
  { ...extension, browserExtensionId: "keys", title: "Keys for everything", hasPopup: false },
  {
    ...extension,
    browserExtensionId: "long",
    title: "An extension whose maker could not decide what to leave out of its name",
  },
] as const;

/**
 * The loading variant empties the subtitle, the icon and both lists, as nothing is known of the
 * extension by then. Failed and refused both carry an error text; isRefused is what sets them
 * apart.
 */
const install = {
  extensionName: "Dictionary",
  extensionSubtitle: "Explains the word under the pointer",
  iconUrl: samplePicture,
  permissions: ["Read your browsing history", "Show notifications"],
  hostPermissions: ["https://*.words.test/*"],
  loading: false,
  installing: false,
  errorText: null,
  isRefused: false,
};

/**
 * The update variant selects this target by its id, so "work" must stay the same in both places.
 */
const savedLogin = { id: "work", label: "Update Trains (work)", identifier: "ada@example.com" };

/**
 * A null id marks the target for a new login, and the null selectedTargetId points to it.
 */
const login = {
  type: "save",
  id: "a",
  origin: "https://trains.test",
  mode: "save",
  title: "Save password for trains.test?",
  identifier: "ada@example.com",
  saveTargets: [{ id: null, label: "Save as new login" }],
  selectedTargetId: null,
  sharedWith: null,
  saving: false,
  error: null,
} as const;

/**
 * A spread replaces an array whole, so the list is rebuilt here: the known login first, then the
 * target for a new one. The inherited null still selects that second target until the update
 * variant names "work".
 */
const severalLogins = {
  ...login,
  title: "Save or update password for trains.test?",
  sharedWith: "All members of Home can use and read these.",
  saveTargets: [savedLogin, ...login.saveTargets],
};

/**
 * Gives just the primary action, to be spread into a suggestion that supplies its own kind and
 * label.
 */
const opens = (url: string): Pick<OmniboxSuggestion, "primary"> => ({
  primary: { type: "navigate", url },
});

/**
 * The answer copies its text, while the others navigate. The repeated bookmark label comes to 90
 * characters, ten taken nine times, enough to test how a long row is cut.
 */
const suggestions: OmniboxSuggestion[] = [
  { kind: "answer", label: "4", subtitle: "2+2", primary: { type: "copy", text: "4" } },
  { kind: "history", label: "Looms of the north", ...opens("https://looms.test/north") },
  { kind: "bookmark", label: "All yarns ".repeat(9), ...opens("https://yarns.test/") },
  { kind: "search", label: "loom near me", ...opens("https://search.test/search?q=loom") },
];

/**
 * The selected index counts from zero: 1 in the pages variant is the history row, and 0 in the
 * proposals is the first match. The new password has no matches to select, hence -1. The type
 * field decides which fields a login sample carries, so the two suggest variants are written out
 * rather than spread from the save base.
 */
export const browserPanels = {
  [PanelContentKey.AutofillOverlay]: panelSample<typeof AutofillOverlay>(
    { kind: "widget", width: 400, height: 120 },
    {
      "new login": login,
      "known site": severalLogins,
      update: {
        ...severalLogins,
        mode: "update",
        title: "Update Trains (work)?",
        selectedTargetId: "work",
      },
      saving: { ...severalLogins, saving: true },
      failed: { ...login, error: "The server can't be reached." },
      proposals: {
        type: "suggest",
        matches: [
          { id: "trains", name: "Trains", identifier: "ada@example.com" },
          { id: "work", name: "Trains (work)" },
        ],
        selectedIndex: 0,
      },
      "new password": {
        type: "suggest",
        matches: [],
        suggestedPassword: "p7#Kd!vQ2mZ_4tRx",
        selectedIndex: -1,
      },
    },
  ),
  [PanelContentKey.BookmarkEdit]: panelSample<typeof BookmarkEdit>(
    { kind: "modal", maxWidth: 460 },
    {
      "new folder": folder,
      folder: { ...folder, mode: "edit", title: "Work" },
      page: { ...folder, mode: "edit", title: "One", url: "https://one.example/", isFolder: false },
    },
  ),
  [PanelContentKey.ExtensionInstall]: panelSample<typeof ExtensionInstall>(
    { kind: "modal", maxWidth: 460 },
    {
      loading: {
        ...install,
        extensionSubtitle: null,
        iconUrl: null,
        permissions: [],
        hostPermissions: [],
        loading: true,
      },
      details: install,
      "no permissions": { ...install, permissions: [], hostPermissions: [] },
      installing: { ...install, installing: true },
      failed: { ...install, errorText: "Open a space before installing extensions." },
      refused: { ...install, errorText: "Read aloud can't run here.", isRefused: true },
    },
  ),
  [PanelContentKey.ExtensionsMenu]: panelSample<typeof ExtensionsMenu>(
    { kind: "popover", align: "end", focusOnOpen: false },
    {
      five: { currentSiteLabel: "trains.test:4680", extensions },
      "no site": { currentSiteLabel: null, extensions },
      none: { currentSiteLabel: "trains.test", extensions: [] },
    },
  ),
  [PanelContentKey.IncognitoInfo]: panelSample<typeof IncognitoInfo>(
    { kind: "popover", align: "end" },
    { texts: incognitoInfoTexts() },
  ),
  [PanelContentKey.OmniboxSuggestions]: panelSample<typeof OmniboxSuggestions>(
    { kind: "popover", shellChrome: false, matchAnchorWidth: true },
    {
      pages: { selectedIndex: 1, suggestions },
      extension: {
        selectedIndex: 0,
        suggestions: [{ kind: "chrome-extension", label: "Look for loom", ...opens("loom") }],
      },
    },
  ),
};
