import {
  isBenignResizeObserverMessage,
  isIgnorableRejection,
  isIgnorableWindowError,
} from "../boot/boot-error-hooks.ts";

type UncaughtListener = (error: unknown, place: { source?: string; hint: string }) => void;

/** Writes uncaught errors to the console in one form, and keeps out those that mean nothing. */
export function installConsoleLoggers(onUncaught?: UncaughtListener) {
  window.addEventListener("error", (event) => {
    const { message, filename, lineno, colno } = event;
    if (isBenignResizeObserverMessage(message)) event.preventDefault();
    if (isIgnorableWindowError(message, filename)) return;
    const source = filename ? `${filename}:${lineno}:${colno}` : undefined;
    console.error(`[uncaught] ${message}`, ...(source ? [`\n  at ${source}`] : []));
    onUncaught?.(event.error ?? message, { source, hint: "uncaught" });
  });
  window.addEventListener("unhandledrejection", (event) => {
    const { reason } = event;
    if (isIgnorableRejection(reason)) {
      event.preventDefault();
      return;
    }
    const text = reason instanceof Error ? `${reason.message}\n${reason.stack}` : String(reason);
    console.error(`[unhandled rejection] ${text}`);
    onUncaught?.(reason, { hint: "unhandled rejection" });
  });
}
