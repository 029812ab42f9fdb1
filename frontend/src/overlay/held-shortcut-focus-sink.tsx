import { useEffect, useRef } from "react";

declare global {
  interface Window {
    /** Called by the shell while it holds a shortcut, so that key-ups reach no control. */
    __TOVANE_FOCUS_HELD_SHORTCUT_SINK__?: () => void;
  }
}

const hidden = {
  position: "fixed",
  left: -1,
  top: -1,
  width: 1,
  height: 1,
  opacity: 0,
  pointerEvents: "none",
} as const;

export function HeldShortcutFocusSink() {
  const sink = useRef<HTMLDivElement>(null);

  useEffect(() => {
    window.__TOVANE_FOCUS_HELD_SHORTCUT_SINK__ = () => sink.current?.focus();
    return () => {
      delete window.__TOVANE_FOCUS_HELD_SHORTCUT_SINK__;
    };
  }, []);

  return (
    <div
      ref={sink}
      style={hidden}
      tabIndex={-1}
      aria-hidden
      data-overlay-held-shortcut-focus-sink=""
    />
  );
}
