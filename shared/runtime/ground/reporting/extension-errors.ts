import { attempt } from "../../../attempt.ts";
import type { AnalyticsClient, RuntimeErrorPayload } from "../../../types/analytics.ts";
import type {} from "../../../types/shell-bridge.ts";

/** The shell has no analytics of its own: the page reports for it, as long as it lives. */
export function captureExtensionRuntimeErrors(analytics: AnalyticsClient) {
  attempt(() =>
    window.tovane?.runtimeErrors?.onError((payload) =>
      analytics.captureException(errorOf(payload), {
        ext_source: payload.source || "unknown",
        ext_message: payload.message ?? "",
        ...payload.context,
      }),
    ),
  );
}

function errorOf({ err, message }: RuntimeErrorPayload): Error {
  const error = new Error(err?.message || message || "extension-runtime error");
  if (err) error.name = err.name || "ExtensionRuntimeError";
  if (err?.stack) error.stack = err.stack;
  return error;
}
