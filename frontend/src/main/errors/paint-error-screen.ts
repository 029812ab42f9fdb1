import { t } from "@lingui/core/macro";
import { errorScreenModel } from "#shared/error-screen/error-screen.ts";
import { mountErrorScreen } from "#shared/error-screen/mount-error-screen.ts";

/** Paints the error screen in the user's language. */
export function paintErrorScreen(
  host: Element | null,
  error: Error | null,
  info: { componentStack?: string | null } | null,
  onRetry: () => void,
) {
  if (!host) return;
  const model = {
    ...errorScreenModel({
      message: error?.message,
      stack: error?.stack,
      componentStack: info?.componentStack,
    }),
    title: t`Something went wrong`,
    retryLabel: t`Retry`,
    copyLabel: t`Copy`,
    copiedLabel: t`Copied`,
  };
  mountErrorScreen(host, model, { onRetry });
}
