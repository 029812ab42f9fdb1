import type { WebContents } from "#platform/desktop/contract.ts";
import { parseUrl } from "#shared/url/own-addresses.ts";
import type { MenuLabel } from "../menus/menu-labels.ts";
import type { Shell } from "../shell.ts";

/** What an app may do unasked. */
const allowedToApps = [
  "clipboardReadWrite",
  "clipboardSanitizedWrite",
  "fullscreen",
  // A part of the app's own storage.
  "filesystem",
];

interface AppWish {
  /** What the user's answer is kept as. */
  permission: "media" | "geolocation";
  question: MenuLabel;
}

const devices: AppWish = { permission: "media", question: "appWantsDevices" };

/** What the user decides on: an agent may have made the app, and opened it. Whatever else its page wants is refused. */
const wishes: Partial<Record<string, AppWish>> = {
  media: devices,
  camera: devices,
  microphone: devices,
  geolocation: { permission: "geolocation", question: "appWantsPlace" },
};

/** The address that each page was made for. Windows share the sessions of these pages. */
const homes = new WeakMap<WebContents, string>();

/** What each page has been told since it was loaded. */
const answers = new WeakMap<WebContents, Map<AppWish, Promise<boolean>>>();

/** From now on the page belongs to the app at that address, wherever its links lead. */
export function setAppHome(shell: Shell, page: WebContents, url: string) {
  homes.set(page, url);
  page.session.onPermissionRequest(({ page, origin, permission, isShared }) => {
    // Into the user's folder for them.
    if (permission === "download") return true;
    const home = parseUrl(appHomeOf(page));
    if (home?.origin !== origin || isShared) return false;
    const wish = wishes[permission];
    return wish ? mayHave(shell, page, origin, wish) : allowedToApps.includes(permission);
  });
}

export function appHomeOf(page: WebContents): string {
  return homes.get(page) ?? "";
}

/** A "yes" is kept, and a "no" holds until the page is loaded anew: it may ask for one thing several times. */
async function mayHave(shell: Shell, page: WebContents, origin: string, wish: AppWish) {
  const { menuLabels, sitePermissions } = shell;
  const kept = sitePermissions.list(origin)[wish.permission];
  if (kept !== "ask") return kept === "allow";
  const given = answersOf(page);
  const answer = given.get(wish) ?? page.ask(menuLabels.of(wish.question), menuLabels.of("allow"));
  given.set(wish, answer);
  const isAllowed = await answer;
  if (isAllowed) sitePermissions.set(origin, wish.permission, "allow");
  return isAllowed;
}

function answersOf(page: WebContents) {
  const known = answers.get(page);
  if (known) return known;
  const given = new Map<AppWish, Promise<boolean>>();
  answers.set(page, given);
  page.on("did-navigate", () => given.clear());
  return given;
}
