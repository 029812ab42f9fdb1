import { onReactionError } from "mobx";
import { handleBootFailure } from "../boot/boot-failure.ts";

const REACTION_ERROR_EVENT = "tovane:reaction-error";

/** Reports what is thrown inside a reaction, which would otherwise only reach the console. */
export function watchReactionErrors(): void {
  onReactionError((thrown) => {
    const error = toError(thrown);
    // First the page: when it can show the error itself, its start has not failed.
    window.dispatchEvent(new CustomEvent(REACTION_ERROR_EVENT, { detail: { error } }));
    handleBootFailure({ message: error.message, stack: error.stack });
  });
}

export function listenForReactionErrors(listener: (error: Error) => void): () => void {
  const report = (event: Event) => listener((event as CustomEvent<{ error: Error }>).detail.error);
  window.addEventListener(REACTION_ERROR_EVENT, report);
  return () => window.removeEventListener(REACTION_ERROR_EVENT, report);
}

export function toError(thrown: unknown): Error {
  return thrown instanceof Error ? thrown : new Error(String(thrown));
}
