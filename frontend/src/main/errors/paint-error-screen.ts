import { t } from "@lingui/core/macro";
import { requestErrorScreen } from "../boot/error-screen-request.ts";

/** Paints the error screen in the user's language. */
export function paintErrorScreen(
  host: Element | null,
  error: Error | null,
  info: { componentStack?: string | null } | null,
  onRetry: () => void,
) {
  if (!host) return;
  requestErrorScreen({
    host,
    report: { message: error?.message, stack: error?.stack, ...info },
    texts: {
      title: t`Something went wrong`,
      retryLabel: t`Retry`,
      copyLabel: t`Copy`,
      copiedLabel: t`Copied`,
    },
    onRetry,
  });
}
