/*
 * Mounts an error screen in the host named by each request that arrives.
 */
import { errorScreenModel } from "#shared/error-screen/error-screen.ts";
import { mountErrorScreen } from "#shared/error-screen/mount-error-screen.ts";
import { onErrorScreenRequest } from "./error-screen-request.ts";

/** For the document's own script. */
export function paintErrorScreens() {
  // The request's texts are spread last, so they replace those made from the report.
  onErrorScreenRequest(({ host, report, texts, onRetry }) =>
    mountErrorScreen(host, { ...errorScreenModel(report), ...texts }, { onRetry }),
  );
}
