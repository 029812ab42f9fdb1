import { type RefObject, useEffect } from "react";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import {
  type FocusPlace,
  focusPlace,
  isFocusNowhere,
  returnFocusTo,
} from "#shared/runtime/ground/page/focus.ts";
import type { ChatInputHandle } from "../../composer/chat-input.tsx";

type Box = RefObject<ChatInputHandle | null>;

/**
 * What stands above the message box often goes at its own press, and takes the keyboard with it. The
 * box then gets that back, with its caret.
 */
export function useKeyboardReturn(dock: RefObject<HTMLElement | null>, box: Box, thread: Thread) {
  useEffect(() => {
    const element = dock.current;
    if (!element) return;
    const isInBox = (target: Element) => target.closest("form")?.matches(":last-child") ?? false;
    /** Has the keyboard, above the box. */
    let pressed: Element | null = null;
    let inBox: FocusPlace | null = null;

    const removals = new MutationObserver(() => {
      if (!pressed || pressed.isConnected) return;
      pressed = null;
      if (!isFocusNowhere() || !thread.takesKeys) return;
      if (inBox?.element?.isConnected) returnFocusTo(inBox);
      else box.current?.focus();
    });
    removals.observe(element, { childList: true, subtree: true });

    const listening = new AbortController();
    const listen = (type: "focusin" | "focusout", hear: (target: Element) => void) =>
      element.addEventListener(type, ({ target }) => target instanceof Element && hear(target), {
        signal: listening.signal,
      });
    listen("focusin", (target) => {
      pressed = isInBox(target) ? null : target;
    });
    listen("focusout", (target) => {
      if (isInBox(target)) inBox = focusPlace(target);
      // Some browsers also report this of an element that is being removed.
      queueMicrotask(() => {
        if (pressed === target && target.isConnected) pressed = null;
      });
    });
    return () => {
      removals.disconnect();
      listening.abort();
    };
  }, [dock, box, thread]);
}
