import { t } from "@lingui/core/macro";
import { errorScreenModel } from "#shared/error-screen/error-screen.ts";
import { mountErrorScreen } from "#shared/error-screen/mount-error-screen.ts";
import { COMMON_MESSAGES } from "#shared/locale/common-messages.ts";
import { translate } from "#shared/locale/i18n.ts";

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
    title: translate(COMMON_MESSAGES.somethingWentWrong),
    retryLabel: translate(COMMON_MESSAGES.retry),
    copyLabel: translate(COMMON_MESSAGES.copy),
    copiedLabel: t`Copied`,
  };
  mountErrorScreen(host, model, { onRetry });
}
