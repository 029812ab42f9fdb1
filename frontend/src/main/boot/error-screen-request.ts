import type { ErrorReport, ErrorScreenModel } from "#shared/error-screen/error-screen.ts";

const requestEvent = "tovane:error-screen";

export interface ErrorScreenRequest {
  host: Element;
  report: ErrorReport;
  /** In the user's language, once the page has one. */
  texts?: Partial<ErrorScreenModel>;
  /** Reloads the page if there is none. */
  onRetry?(): void;
}

/** Has the document's own script paint the screen: it must have that in any case, so the page need not bring it too. */
export function requestErrorScreen(request: ErrorScreenRequest) {
  window.dispatchEvent(new CustomEvent(requestEvent, { detail: request }));
}

export function onErrorScreenRequest(paint: (request: ErrorScreenRequest) => void) {
  window.addEventListener(requestEvent, (event) =>
    paint((event as CustomEvent<ErrorScreenRequest>).detail),
  );
}
