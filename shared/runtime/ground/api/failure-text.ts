import { t } from "@lingui/core/macro";
import { isNetworkError } from "../../../http/network-error.ts";
import { translateKnown } from "../../../locale/i18n.ts";
import { toError } from "../../../to-error.ts";
import {
  computerOffline,
  containerNotFound,
  daemonAway,
  daemonLate,
  directoryNotFound,
  fileNotFound,
} from "../../../types/failure-codes.ts";

/** Why a request has failed, for the user: mostly the service's own words. */
export function failureText(
  error: unknown,
  unreachableText = t`Couldn't reach the server`,
): string {
  return isNetworkError(error) ? unreachableText : toError(error).message;
}

/** What people read of the code of a failure, which mostly is a sentence of the service. */
export function codeText(code: string): string {
  switch (code) {
    case computerOffline:
      return t`The computer is offline.`;
    case containerNotFound:
    case directoryNotFound:
    case fileNotFound:
      return t`File not found`;
    case daemonAway:
      return t`Tovane background service is reconnecting. Try again in a moment.`;
    case daemonLate:
      return t`Connection timed out`;
    default:
      return translateKnown(code);
  }
}
