export function insertStyle(css: string) {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(css);
  document.adoptedStyleSheets.push(sheet);
}

export interface SiteSession {
  /** The origins of the document and of those around it: Chromium keeps apart what a site stores within others. */
  place: string;
  entries: [name: string, value: string][];
}

/** Null for a site that keeps nothing there, or may not. */
export function readSession(): SiteSession | null {
  try {
    const entries = Object.entries<string>(sessionStorage);
    const place = [origin, ...location.ancestorOrigins].join();
    return entries.length > 0 ? { place, entries } : null;
  } catch {
    return null;
  }
}

/** Before the site's own scripts look for it. */
export function giveSessionBack(sessions: SiteSession[]) {
  const here = [origin, ...location.ancestorOrigins].join();
  const own = sessions.find(({ place }) => place === here);
  if (!own || sessionStorage.length > 0) return;
  for (const [name, value] of own.entries) sessionStorage.setItem(name, value);
}

export async function leaveFullscreen() {
  if (document.fullscreenElement) await document.exitFullscreen();
}

/**
 * No view gets the question that a browser asks then, so the page is asked whether it wants one. Of a page that comes back,
 * the client's script knows what would not.
 */
export function wouldLoseText(comesBack: boolean): boolean {
  // Whoever has only looked at the page has nothing to lose.
  if (!navigator.userActivation.hasBeenActive) return false;
  const { holdsUnkeptText } = globalThis as { holdsUnkeptText?(): boolean };
  if (comesBack && holdsUnkeptText?.()) return true;
  const event = document.createEvent("BeforeUnloadEvent") as BeforeUnloadEvent;
  event.initEvent("beforeunload", false, true);
  dispatchEvent(event);
  return event.defaultPrevented || Boolean(event.returnValue);
}

/** Whether so many steps back or forward lead to another place of the same document, which stays then with all it holds. */
export function staysOnMove(steps: number): boolean {
  const position = (navigation.currentEntry?.index ?? 0) + steps;
  return steps !== 0 && navigation.entries()[position]?.sameDocument === true;
}

/** What begins to play in a document out of sight is stopped, until this is called again. */
export function keepSilent(isOn: boolean) {
  const scope = globalThis as { letPlay?: () => void };
  scope.letPlay?.();
  scope.letPlay = undefined;
  if (!isOn) return;
  let isUnseen = document.hidden;
  const noteHidden = () => {
    isUnseen ||= document.hidden;
  };
  const stop = ({ target: media }: Event) => {
    if (isUnseen && media instanceof HTMLMediaElement && !media.muted) media.pause();
  };
  document.addEventListener("visibilitychange", noteHidden);
  document.addEventListener("play", stop, true);
  scope.letPlay = () => {
    document.removeEventListener("visibilitychange", noteHidden);
    document.removeEventListener("play", stop, true);
  };
}
