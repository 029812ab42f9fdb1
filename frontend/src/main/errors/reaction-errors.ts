import { onReactionError } from "mobx";
import { toError } from "#shared/to-error.ts";
import { handleBootFailure } from "../boot/boot-failure.ts";

const REACTION_ERROR_EVENT = "tovane:reaction-error";

/** Reports what is thrown inside a reaction, which would otherwise only reach the console. */
export function watchReactionErrors() {
  onReactionError((thrown) => {
    const error = toError(thrown);
    const event = new CustomEvent(REACTION_ERROR_EVENT, { detail: { error }, cancelable: true });
    const isUnseen = window.dispatchEvent(event);
    if (isUnseen) handleBootFailure({ message: error.message, stack: error.stack });
  });
}

/** Who listens shows the error; it then is no longer a failure of the start. */
export function listenForReactionErrors(listener: (error: Error) => void): () => void {
  const report = (event: Event) => {
    event.preventDefault();
    listener((event as CustomEvent<{ error: Error }>).detail.error);
  };
  window.addEventListener(REACTION_ERROR_EVENT, report);
  return () => window.removeEventListener(REACTION_ERROR_EVENT, report);
}
