import { reaction } from "mobx";
import { type RefObject, useEffect, useLayoutEffect } from "react";
import type { TerminalTab } from "#shared/runtime/computers/terminal/terminal-tab.ts";
import type { ComposerInput } from "#shared/runtime/conversation/composer/composer-input.ts";
import { hasInteractivePanel } from "#shared/runtime/ground/overlay/overlay-client.ts";
import { passFocusOn } from "#shared/runtime/ground/page/focus.ts";
import { takeFirstWords, withoutCommands } from "#shared/runtime/ground/page/take-first-words.ts";
import type { RichTextInputHandle } from "../../editor/rich-text-input.tsx";
import { runtime } from "../../runtime.ts";
import { COMPOSER_SCOPE, OPEN_COMPOSER_ADD_EVENT } from "../composer-scope.ts";

type Box = RefObject<HTMLElement | null>;
type Editor = RefObject<RichTextInputHandle | null>;

/** For a box that could not take the keyboard at once, as in a dialog that is still opening. */
const secondFocusMs = 50;

/** The box that set the scope last; one that the keyboard has left for another must not clear it. */
let scopeHolder: HTMLElement | null = null;

/** Makes the composer's shortcuts act while the keyboard is in the box. */
export function useComposerScope(box: Box, editor: Editor) {
  useLayoutEffect(() => {
    const element = box.current;
    if (!element) return;
    const { shortcut } = runtime;
    const hold = () => {
      scopeHolder = element;
      runtime.panes.chat.waitsForPress = false;
      shortcut.setActiveScope(COMPOSER_SCOPE);
    };
    const release = () => {
      if (scopeHolder !== element) return;
      scopeHolder = null;
      if (shortcut.activeScope === COMPOSER_SCOPE) shortcut.setActiveScope(null);
    };
    const releaseSoon = () => requestAnimationFrame(() => hasFocus(box) || release());
    const add = () => hasFocus(box) && editor.current?.insertMentionTrigger();

    const listening = new AbortController();
    const { signal } = listening;
    element.addEventListener("focusin", hold, { signal });
    element.addEventListener("focusout", releaseSoon, { signal });
    window.addEventListener(OPEN_COMPOSER_ADD_EVENT, add, { signal });
    return () => {
      listening.abort();
      release();
    };
  }, [box, editor]);
}

/** Puts the caret at the end when the box appears, and whenever its input asks for that. */
export function useComposerFocus(box: Box, editor: Editor, store: ComposerInput, auto = false) {
  useLayoutEffect(() => {
    // What is typed behind the account gate is for the box of whoever signs in there.
    if (!auto || runtime.wallpaperGate.state.accountGateVisible) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const focus = () => isUserBusy(box) || editor.current?.focusEnd();
    takeFirstWords((words, field) => {
      const terminal = shownTerminal();
      if (words && terminal) terminal.input(withoutCommands(words));
      else store.typeOn(words);
      // A palette that was opened meanwhile gives the keyboard back to whom it had it from.
      if (field) passFocusOn(field, () => editor.current?.focusEnd());
      focus();
      if (!hasFocus(box)) timer = setTimeout(() => hasFocus(box) || focus(), secondFocusMs);
    });
    return () => clearTimeout(timer);
  }, [box, editor, store, auto]);

  useEffect(
    () =>
      reaction(
        () => store.focusEndRequestId,
        () => {
          const hadPanel = hasInteractivePanel();
          const focus = () => {
            // A menu that has been opened since then would close.
            const isElsewhere = hasInteractivePanel() && !hadPanel;
            if (!isElsewhere && !runtime.panes.chat.waitsForPress) editor.current?.focusEnd();
          };
          // Whoever asks has just set the text, and may still be showing the box.
          requestAnimationFrame(() => requestAnimationFrame(focus));
        },
      ),
    [editor, store],
  );
}

function hasFocus(box: Box): boolean {
  return box.current?.contains(document.activeElement) ?? false;
}

/** A composer may appear while the user is elsewhere: as at the start. */
function isUserBusy(box: Box): boolean {
  if (box.current?.closest("[role=dialog]")) return false;
  return (
    runtime.panes.chat.waitsForPress ||
    document.activeElement instanceof HTMLInputElement ||
    runtime.panes.activePane === runtime.panes.work ||
    hasInteractivePanel() ||
    runtime.wallpaperGate.state.accountGateVisible
  );
}

/** It comes back together with the composer when a page that covered both has closed, and goes on. */
function shownTerminal(): TerminalTab | null {
  const { panes } = runtime;
  const { activeTab } = panes.activePane;
  // In a browser the tab of a terminal only names it.
  const isTerminal = activeTab?.type === "terminal" && "input" in activeTab;
  return isTerminal && !activeTab.picker && panes.isTabShown(activeTab.id) ? activeTab : null;
}
