import type { Terminal } from "@xterm/xterm";

const halfMs = 500;

/** The emulator's own animation, though stepped, would wake the browser for every frame. */
export const cursorStyle = `
.terminal .xterm-rows .xterm-cursor-blink { animation: none !important; }
.terminal[data-cursor-off] .xterm-cursor-blink {
  border-bottom-style: hidden !important;
  box-shadow: none !important;
}
.terminal[data-cursor-off] .xterm-cursor-blink.xterm-cursor-block {
  background: inherit !important;
  color: inherit !important;
}`;

/** Has the cursor blink while the terminal has the keyboard, and stay in view while somebody types. */
export function blinkCursor({ element, onData, textarea }: Terminal): () => void {
  let timer: ReturnType<typeof setInterval> | undefined;
  const stop = () => {
    clearInterval(timer);
    element?.removeAttribute("data-cursor-off");
  };
  const begin = () => {
    stop();
    timer = setInterval(() => element?.toggleAttribute("data-cursor-off"), halfMs);
  };
  textarea?.addEventListener("focus", begin);
  textarea?.addEventListener("blur", stop);
  onData(begin);
  return stop;
}
