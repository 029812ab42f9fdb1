/** Words that extensions name by Chrome's constants, such as `chrome.runtime.OnInstalledReason.UPDATE`. */
const words: Record<string, string[]> = {
  "runtime.OnInstalledReason": ["install", "update", "chrome_update", "shared_module_update"],
  "runtime.PlatformOs": ["mac", "win", "android", "cros", "linux", "openbsd"],
  "runtime.PlatformArch": ["arm", "arm64", "x86-32", "x86-64", "mips", "mips64"],
  "runtime.RequestUpdateCheckStatus": ["throttled", "no_update", "update_available"],
  "contextMenus.ContextType": [
    ...["all", "page", "frame", "selection", "link", "editable", "image", "video", "audio"],
    ...["launcher", "browser_action", "page_action", "action"],
  ],
  "contextMenus.ItemType": ["normal", "checkbox", "radio", "separator"],
  "notifications.TemplateType": ["basic", "image", "list", "progress"],
  "tabs.TabStatus": ["unloaded", "loading", "complete"],
  "tabs.WindowType": ["normal", "popup", "panel", "app", "devtools"],
  "windows.WindowType": ["normal", "popup", "panel", "app", "devtools"],
  "windows.WindowState": ["normal", "minimized", "maximized", "fullscreen", "locked-fullscreen"],
  "tabGroups.Color": [
    ...["grey", "blue", "red", "yellow", "green", "pink", "purple", "cyan", "orange"],
  ],
  "idle.IdleState": ["active", "idle", "locked"],
  "storage.AccessLevel": ["TRUSTED_CONTEXTS", "TRUSTED_AND_UNTRUSTED_CONTEXTS"],
  "scripting.ExecutionWorld": ["ISOLATED", "MAIN"],
  "scripting.StyleOrigin": ["AUTHOR", "USER"],
  "runtime.ContextType": [
    ...["TAB", "POPUP", "BACKGROUND", "OFFSCREEN_DOCUMENT", "SIDE_PANEL", "DEVELOPER_TOOLS"],
  ],
  "offscreen.Reason": [
    ...["TESTING", "AUDIO_PLAYBACK", "IFRAME_SCRIPTING", "DOM_SCRAPING", "BLOBS", "DOM_PARSER"],
    ...["USER_MEDIA", "DISPLAY_MEDIA", "WEB_RTC", "CLIPBOARD", "LOCAL_STORAGE", "WORKERS"],
    ...["BATTERY_STATUS", "MATCH_MEDIA", "GEOLOCATION"],
  ],
  "declarativeNetRequest.RuleActionType": [
    ...["block", "redirect", "allow", "upgradeScheme", "modifyHeaders", "allowAllRequests"],
  ],
  "declarativeNetRequest.HeaderOperation": ["append", "set", "remove"],
  "declarativeNetRequest.DomainType": ["firstParty", "thirdParty"],
  "declarativeNetRequest.ResourceType": [
    ...["main_frame", "sub_frame", "stylesheet", "script", "image", "font", "object", "ping"],
    ...["xmlhttprequest", "csp_report", "media", "websocket", "webtransport", "webbundle", "other"],
  ],
  "declarativeNetRequest.RequestMethod": [
    ...["connect", "delete", "get", "head", "options", "patch", "post", "put", "other"],
  ],
};

/**
 * Single values by their full path. `constantOf` gets here only for a path that has no list in
 * `words` and whose last name is not in mixed case, so a key such as "tabs.TabIdNone" would not be
 * found.
 */
const values: Record<string, number | string> = {
  "declarativeNetRequest.DYNAMIC_RULESET_ID": "_dynamic",
  "declarativeNetRequest.SESSION_RULESET_ID": "_session",
  "declarativeNetRequest.GUARANTEED_MINIMUM_STATIC_RULES": 30000,
  "declarativeNetRequest.MAX_NUMBER_OF_STATIC_RULESETS": 100,
  "declarativeNetRequest.MAX_NUMBER_OF_ENABLED_STATIC_RULESETS": 50,
  "declarativeNetRequest.MAX_NUMBER_OF_DYNAMIC_RULES": 30000,
  "declarativeNetRequest.MAX_NUMBER_OF_SESSION_RULES": 5000,
  "declarativeNetRequest.MAX_NUMBER_OF_REGEX_RULES": 1000,
  "declarativeNetRequest.MAX_NUMBER_OF_UNSAFE_DYNAMIC_RULES": 5000,
  "declarativeNetRequest.MAX_NUMBER_OF_UNSAFE_SESSION_RULES": 5000,
  "tabs.TAB_ID_NONE": -1,
  "tabGroups.TAB_GROUP_ID_NONE": -1,
  "windows.WINDOW_ID_NONE": -1,
  "windows.WINDOW_ID_CURRENT": -2,
  "contextMenus.ACTION_MENU_TOP_LEVEL_LIMIT": 6,
  "storage.local.QUOTA_BYTES": 10485760,
  "storage.session.QUOTA_BYTES": 10485760,
  "storage.sync.QUOTA_BYTES": 102400,
  "storage.sync.QUOTA_BYTES_PER_ITEM": 8192,
  "storage.sync.MAX_ITEMS": 512,
};

/**
 * Finds what a capitalised member of `chrome` stands for, by its path without the leading
 * `chrome`. The answer is a class, an object of words, a single value, or undefined for a name in
 * capitals that isn't listed. Classes and objects are made anew on each call, so an extension that
 * changes one doesn't alter what the next read gives.
 */
export function constantOf(path: string): unknown {
  // Extensions describe there when their button is to be shown.
  if (/^declarativeContent\.[A-Z]/.test(path)) return class {};
  // Lists go first, since their names are in mixed case too and would otherwise come out as empty
  // objects. Without a list, "tabs.SomeReason" gives {}, so reading a word from it yields
  // undefined instead of throwing. "tabs.TAB_ID_NONE" has no small letter after its first capitals
  // and is looked up in `values`, which gives -1.
  const named = words[path];
  // Extensions look into lists of words that belong to what they can do without.
  if (!named) return /\.[A-Z]+[a-z]\w*$/.test(path) ? {} : values[path];
  // A hyphen becomes an underscore, and one is put in where a capital follows a small letter:
  // "x86-32" gives X86_32 and "upgradeScheme" gives UPGRADE_SCHEME. Words already in capitals,
  // such as "OFFSCREEN_DOCUMENT", stay as they are, because the second rule needs a small letter
  // before the capital.
  const nameOf = (word: string) => word.replace(/-|(?<=[a-z])(?=[A-Z])/g, "_").toUpperCase();
  // The key is the constant's name and the value the word itself, so
  // `chrome.runtime.PlatformArch.X86_32` is "x86-32".
  return Object.fromEntries(named.map((word) => [nameOf(word), word]));
}
