import { t } from "@lingui/core/macro";
import type { WebPage } from "./web-page.ts";

export interface PageErrorView {
  title: string;
  detail: string;
  reloadLabel: string;
}

/** What stands in the place of a page that can't be shown. */
export function pageErrorView({ failure, isBlank, isCrashed, url }: WebPage): PageErrorView | null {
  if (isCrashed) {
    const detail = t`Something went wrong while displaying this webpage.`;
    return { title: t`Aw, Snap!`, detail, reloadLabel: t`Reload` };
  }
  if (!failure || isBlank) return null;
  const reloadLabel = t`Reload Page`;
  const host = URL.parse(url)?.hostname;
  if (!failure.isServerMissing) {
    const detail = (host && causeInWords(failure.message, host)) || failure.message;
    return { title: t`Can't Open the Page`, detail, reloadLabel };
  }
  const detail = host
    ? t`Can't open the page “${host}” because the server can't be found.`
    : t`Can't open the page because the server can't be found.`;
  return { title: t`Can't Find the Server`, detail, reloadLabel };
}

/** Null for a cause that Chromium alone has a name for. */
function causeInWords(code: string, host: string): string | null {
  if (code.startsWith("ERR_CERT_"))
    return t`“${host}” can't prove who it is: its certificate isn't valid.`;
  if (code.startsWith("ERR_SSL_")) return t`“${host}” offers no secure connection.`;
  switch (code) {
    case "ERR_INVALID_AUTH_CREDENTIALS":
      return t`“${host}” asks for a name and password.`;
    case "ERR_TOO_MANY_REDIRECTS":
      return t`“${host}” leads from one address to the next without end.`;
    case "ERR_HTTP_RESPONSE_CODE_FAILURE":
      return t`“${host}” answered with an error.`;
    // Chromium goes by lists of its own.
    case "ERR_BLOCKED_BY_CLIENT":
      return t`“${host}” is known for fraud, or one of your extensions refuses this page.`;
    case "ERR_CACHE_MISS":
      return t`“${host}” showed this page after a form was sent. To show it again, the form has to be sent again.`;
    case "ERR_EMPTY_RESPONSE":
    case "ERR_CONNECTION_CLOSED":
    case "ERR_CONNECTION_RESET":
      return t`“${host}” ended the connection without an answer.`;
    default:
      return null;
  }
}
