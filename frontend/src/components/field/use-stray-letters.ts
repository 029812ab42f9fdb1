import { type RefObject, useEffectEvent, useLayoutEffect } from "react";
import {
  getOverlayClient,
  hasInteractivePanel,
} from "#shared/runtime/ground/overlay/overlay-client.ts";
import { catchFirstWords } from "#shared/runtime/ground/page/first-words.ts";
import { isStrayLetter } from "#shared/runtime/ground/page/stray-letter.ts";
import { leadingKey } from "#shared/runtime/ground/page/type-into-dialog.ts";
import { fieldIn, WritingPlace } from "#shared/runtime/ground/page/writing-place.ts";
import {
  forgetWriting,
  storeNewChat,
  storeWriting,
} from "#shared/runtime/workspace/panes/writing-on.ts";
import { runtime } from "../../runtime.ts";

/** What has a field for letters that nothing else takes, each with what gives that the keyboard. */
const boxes = new Map<HTMLElement, () => void>();

let writing: WritingPlace | null = null;

let followers = 0;

/** Also where nothing shows a box, a letter goes to where the user has written last. Returns what ends it. */
export function followStrayLetters(): () => void {
  writing ??= followWriting();
  if (followers++ === 0) window.addEventListener("keydown", takeStrayLetter);
  return () => {
    if (--followers === 0) window.removeEventListener("keydown", takeStrayLetter);
  };
}

/**
 * A letter that is typed while nothing takes letters, as after a press on a button, goes to where the user has written
 * last. The field of the box gets it when that was in there, or nowhere yet.
 */
export function useStrayLetters(
  box: RefObject<HTMLElement | null>,
  focusField: () => void,
  isWanted = true,
) {
  const focus = useEffectEvent(focusField);
  useLayoutEffect(() => {
    const element = box.current;
    if (!element || !isWanted) return;
    const stop = followStrayLetters();
    boxes.set(element, () => focus());
    return () => {
      boxes.delete(element);
      stop();
    };
  }, [box, isWanted]);
}

function followWriting(): WritingPlace {
  const place = new WritingPlace();
  // From here on it would be out of date, as in a copy of this browser tab.
  forgetWriting();
  // Since before this page.
  if (runtime.panes.activePane === runtime.panes.work) place.isMessage = false;
  getOverlayClient()?.onEvent((event) => {
    const isInWork = event.type === "panel:press" && place.notePressAbove(event);
    if (isInWork) runtime.panes.setActivePane("work");
  });
  window.addEventListener("blur", () => {
    // Of a press in a frame the page hears no more than that.
    const frame = document.activeElement;
    if (frame?.matches("[data-region=tab] iframe")) runtime.panes.setActivePane("work");
    if (frame?.matches("[data-region=conversation] iframe")) runtime.panes.setActivePane("chat");
  });
  const noteWriting = () => {
    const { activePane, appSurfaceOpen, chat, openScope, work } = runtime.panes;
    const isPassing = place.isPassing || hasInteractivePanel();
    forgetWriting();
    // Without a space there is nothing else.
    if (openScope && chat.draft) storeNewChat();
    if (place.isMessage && !isPassing) return;
    const isInWork = !isPassing && !appSurfaceOpen && activePane === work;
    storeWriting(isInWork ? work.activeTab : null, runtime.frame);
  };
  // Before a name that is being typed is taken.
  window.addEventListener("pagehide", noteWriting, true);
  return place;
}

/** The browser puts the letter into whatever has the keyboard once this has ended. */
function takeStrayLetter(event: KeyboardEvent) {
  const { chat, tearOffActive } = runtime.panes;
  // Who drags a tab away goes on in that, wherever it is dropped.
  if (chat.waitsForPress || tearOffActive || !isStrayLetter(event) || goOnWriting(event)) return;
  const shown = [...boxes].filter(([box]) => !box.closest("[inert]") && box.checkVisibility());
  const isInActivePane = (box: HTMLElement) =>
    runtime.panes.isActivePaneTab(box.closest<HTMLElement>("[data-tab-id]")?.dataset.tabId ?? "");
  const [, focus] = shown.find(([box]) => isInActivePane(box)) ?? shown[0] ?? [];
  if (focus) focus();
  // As in a space that has just been opened.
  else if (!runtime.panes.appSurfaceOpen && hasMessageBox()) catchFirstWords();
}

/** Also while its code or its thread is on the way, or a page covers it. */
export function hasMessageBox(): boolean {
  const { panes, session } = runtime;
  const isInView = !panes.chat.homeOpen && !panes.work.maximized;
  return session.isLoggedInAsUser && (panes.appSurfaceOpen || isInView);
}

/**
 * Gives the keyboard to where the user has written last, or to what shows there now. Only a letter can lead into a web page
 * or an app. Answers false when that is for the message box.
 */
export function goOnWriting(letter?: KeyboardEvent): boolean {
  if (!writing || writing.goBack()) return writing !== null;
  const { activePane, appSurfaceOpen, work } = runtime.panes;
  if (writing.isMessage || appSurfaceOpen) return false;
  if (letter && leadIntoView(letter, writing.view)) return true;
  const { activeTab } = work;
  if (activePane !== work || !activeTab) return false;
  // Its address is no place for what was meant for the page.
  if (activeTab.type === "browser" && !activeTab.isEmptyPage) return true;
  const layer = `[data-tab-content][data-tab-id="${CSS.escape(activeTab.id)}"]`;
  const tab = document.querySelector(layer);
  const field = tab && fieldIn(tab);
  if (field) field.focus();
  else if (letter && activeTab.type === "file") activeTab.catchEarlyWords();
  return true;
}

/** Whether the next letter that nothing here takes leads into a web page or an app. */
export const isWritingInView = () => writing !== null && writing.view !== null;

function leadIntoView(letter: KeyboardEvent, view: string | null): boolean {
  const { focus } = window.tovane ?? {};
  const { activeTab } = runtime.panes.activePane;
  const hasView =
    activeTab?.type === "app" || (activeTab?.type === "browser" && !activeTab.isEmptyPage);
  if (!focus || !(view || hasView)) return false;
  // There is no letter for the view.
  if (letter.code === leadingKey.code) return true;
  const { browser, shortcut } = runtime;
  const lead = async () => {
    if (await focus.writeOn(view)) return true;
    if (activeTab?.type !== "browser") return false;
    // Its tab has only just been opened, and the shell has not heard of it.
    shortcut.borrowedKeyboard.awaitPage();
    browser.ensureBrowserTab(activeTab.browserTabId);
    browser.focusPage(activeTab.browserTabId);
    return true;
  };
  return shortcut.borrowedKeyboard.giveBack(letter, lead);
}
