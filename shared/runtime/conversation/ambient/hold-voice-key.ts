import { isStray } from "../../ground/page/stray-letter.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";

/** The key left of "1", whatever it writes there. */
const voiceKey = "Backquote";

interface VoiceKeyListener {
  /** Answers whether it wants the key. */
  press(): boolean;
  /** Also when the window loses the keyboard, and will not hear of it. */
  release(): void;
}

/** Follows the key, which speaks only while nothing takes typing. */
export function holdVoiceKey(listener: VoiceKeyListener): Disposer {
  let isHeld = false;
  const press = (event: KeyboardEvent) => {
    if (event.code !== voiceKey) return;
    if (!isHeld) {
      const isChord = event.shiftKey || event.ctrlKey || event.altKey || event.metaKey;
      if (event.repeat || isChord || !isStray(event)) return;
      isHeld = listener.press();
      if (!isHeld) return;
    }
    // A message box would take the letter, and a field that opens meanwhile its repeats.
    event.preventDefault();
  };
  const release = () => {
    if (!isHeld) return;
    isHeld = false;
    listener.release();
  };
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  window.addEventListener("keydown", press, { signal: listening.signal });
  window.addEventListener("keyup", ({ code }) => code === voiceKey && release(), options);
  window.addEventListener("blur", ({ target }) => target === window && release(), options);
  return () => listening.abort();
}
