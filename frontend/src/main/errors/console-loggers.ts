import {
  isBenignResizeObserverMessage,
  isIgnorableRejection,
  isIgnorableWindowError,
} from "../boot/boot-error-hooks.ts";

/** Writes uncaught errors to the console in one form, and keeps out those that mean nothing. */
export function installConsoleLoggers() {
  window.addEventListener("error", (event) => {
    const { message, filename, lineno, colno } = event;
    if (isBenignResizeObserverMessage(message)) event.preventDefault();
    if (isIgnorableWindowError(message, filename)) return;
    const place = filename ? [`\n  at ${filename}:${lineno}:${colno}`] : [];
    console.error(`[uncaught] ${message}`, ...place);
  });
  window.addEventListener("unhandledrejection", (event) => {
    const { reason } = event;
    if (isIgnorableRejection(reason)) {
      event.preventDefault();
      return;
    }
    const text = reason instanceof Error ? `${reason.message}\n${reason.stack}` : String(reason);
    console.error(`[unhandled rejection] ${text}`);
  });
}
