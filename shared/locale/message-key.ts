import type { CompiledMessage } from "@lingui/message-utils/compileMessage";

/**
 * The key of a text in the catalogues. It is made of the English text, so that no page carries a key beside
 * each; only texts that a context tells apart from others do.
 */
export function messageKey(message: CompiledMessage | string | undefined, context = ""): string {
  const text = context + JSON.stringify(message);
  let hash = 0;
  for (let index = 0; index < text.length; index++) {
    hash = Math.imul(hash ^ text.charCodeAt(index), 0x5bd1e995);
    hash ^= hash >>> 15;
  }
  return (hash >>> 0).toString(36);
}
