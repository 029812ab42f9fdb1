export function insertStyle(css: string) {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(css);
  document.adoptedStyleSheets.push(sheet);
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
