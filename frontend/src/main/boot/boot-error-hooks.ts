import { isNetworkError } from "#shared/http/network-error.ts";
import { handleBootFailure } from "./boot-failure.ts";

/** The terminal emulator's module throws while it is taken down; nothing is lost by it. */
const terminalModule = "virtual:terminal";

const benignResizeMessages = new Set([
  "ResizeObserver loop completed with undelivered notifications.",
  "ResizeObserver loop limit exceeded",
]);

/** Hands every error that matters for the start to the boot's failure handling. */
export function installBootErrorHooks() {
  // A script that does not arrive raises its error on its element, where only capturing hears it.
  window.addEventListener(
    "error",
    ({ target }) => {
      if (!(target instanceof HTMLScriptElement) || target.type !== "module") return;
      handleBootFailure({ message: `The page's code could not be loaded: ${target.src}` });
    },
    { capture: true },
  );
  window.addEventListener("error", ({ message, filename, error }) => {
    if (isIgnorableWindowError(message, filename)) return;
    const stack = stackOf(error);
    handleBootFailure({ message, stack, ignorable: isForeignScriptError(stack, filename) });
  });
  window.addEventListener("unhandledrejection", ({ reason }) => {
    if (isIgnorableRejection(reason)) return;
    const stack = stackOf(reason);
    const message =
      (reason instanceof Error && reason.message) || String(reason || "Unhandled rejection");
    handleBootFailure({ message, stack, ignorable: isForeignScriptError(stack) });
  });
}

export function isIgnorableWindowError(message: string, fileName: string): boolean {
  return isBenignResizeObserverMessage(message) || fileName.includes(terminalModule);
}

export function isBenignResizeObserverMessage(message: string): boolean {
  return benignResizeMessages.has(message);
}

export function isIgnorableRejection(reason: unknown): boolean {
  if (reason instanceof TypeError && reason.stack?.includes(terminalModule)) return true;
  return isNetworkError(reason);
}

/** Whether an error comes from a script that is not the page's, such as one of an extension. */
export function isForeignScriptError(stack?: string, fileName?: string): boolean {
  const lines = [stack, fileName].filter(Boolean).join("\n").split("\n");
  // A page script stands in a file below its host; an evaluated one has only a line and column.
  if (lines.some((line) => /https?:\/\/[^\s/]+\/[^:\s]/.test(line))) return false;
  return lines.some((line) => line.includes("<anonymous>") || /https?:\/\/[^\s/]+\/:\d/.test(line));
}

function stackOf(error: unknown): string | undefined {
  return error instanceof Error ? error.stack : undefined;
}
