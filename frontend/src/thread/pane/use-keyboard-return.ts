import { type RefObject, useEffect } from "react";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import { isFocusNowhere } from "#shared/runtime/ground/page/focus.ts";
import { goOnWriting, isWritingInView } from "../../components/field/use-stray-letters.ts";
import type { ChatInputHandle } from "../../composer/chat-input.tsx";

type Box = RefObject<ChatInputHandle | null>;

/**
 * What stands above the message box often goes at its own press, and takes the keyboard with it. That then
 * goes back to where the user has written last, or else to the box.
 */
export function useKeyboardReturn(dock: RefObject<HTMLElement | null>, box: Box, thread: Thread) {
  useEffect(() => {
    const element = dock.current;
    if (!element) return;
    const isInBox = (target: Element) => target.closest("form")?.matches(":last-child") ?? false;
    /** Has the keyboard, above the box. */
    let pressed: Element | null = null;

    const removals = new MutationObserver(() => {
      if (!pressed || pressed.isConnected) return;
      pressed = null;
      if (!isFocusNowhere() || !thread.takesKeys) return;
      if (!isWritingInView() && !goOnWriting()) box.current?.focus();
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
