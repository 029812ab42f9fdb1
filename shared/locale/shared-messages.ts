import { msg } from "@lingui/core/macro";

/** Texts that stores of several concerns show in toasts, titles and labels. */
export const SHARED_MESSAGES = {
  binaryPreviewUnsupported: msg`Binary preview is not supported on this platform`,
};
