import type { DialogTexts, PageQuestion } from "../contract.ts";
import type { DialogPlaces } from "./dialog-places.ts";
import type { FullScreen } from "./full-screen.ts";

/** What a page asks by `alert`, `confirm` or `prompt`; it stands still until the answer. Or what the program asks. */
export interface DialogEvent extends Event {
  messageType: "alert" | "confirm" | "prompt";
  messageText: string;
  defaultPromptText?: string;
  /** Only the program names it. The page may have led the user to press keys, so these agree to nothing by themselves. */
  action?: string;
  dialog: { ok(text?: string): void; cancel(): void };
}

/** What frames ask now, for who answers in the user's place. */
export interface PageQuestions {
  find(frame: HTMLElement | undefined): PageQuestion | null;
  answer(frame: HTMLElement | undefined, isAgreed: boolean, text?: string): PageQuestion | null;
}

/**
 * Runs in the host page and gives it `showPageDialog`: Chromium would answer the page by itself, and
 * nobody would see the question. The dialog lies above all frames of the window, or above its own alone.
 */
export function installPageDialogs() {
  const { dialogPlaces, fullScreen } = globalThis as unknown as {
    dialogPlaces: DialogPlaces;
    fullScreen: FullScreen;
  };
  const style = `
    dialog.ask { box-sizing: border-box; width: 400px; margin-top: 60px; padding: 16px; border: 0;
      border-radius: 10px; font: 13px/20px system-ui, sans-serif; 
      color-scheme: var(--page-scheme, light dark);
      color: light-dark(#222, #eee); background: light-dark(#fff, #2a2a2a);
      box-shadow: 0 8px 30px #0006 }
    .asks { position: absolute; overflow: auto; background: #0003 }
    .asks .ask { max-width: calc(100% - 32px); margin-top: 16px }
    .asks .ask ~ .ask { display: none }
    .ask h1 { margin: 0 0 4px; overflow: hidden; font: 600 13px/20px system-ui, sans-serif;
      text-overflow: ellipsis; white-space: nowrap }
    .ask p { max-height: 300px; margin: 0 0 12px; overflow: auto; white-space: pre-wrap;
      overflow-wrap: anywhere }
    .ask input { box-sizing: border-box; width: 100%; margin-bottom: 12px; font: inherit }
    .ask footer { display: flex; justify-content: flex-end; gap: 8px }
    .ask button { min-width: 72px; font: inherit }
  `;
  const element = <Name extends keyof HTMLElementTagNameMap>(name: Name, text = "") => {
    const made = document.createElement(name);
    made.textContent = text;
    return made;
  };

  /** Frames that have asked before. One that never stops would keep the user from the whole window. */
  const known = new WeakSet<HTMLElement>();
  const silenced = new WeakSet<HTMLElement>();
  const answeredUnseen = new WeakSet<HTMLElement>();
  const open = new Map<
    HTMLElement,
    { question: PageQuestion; answer(isAgreed: boolean, text?: string): void }
  >();

  /** Other pages of its site stand still with the one that asks, and the user would not know why. */
  const answerUnseen = (frame: HTMLElement, { messageType, dialog }: DialogEvent): boolean => {
    const mayWait = messageType !== "alert" || dialogPlaces.isSeen(frame);
    if (mayWait || answeredUnseen.has(frame)) return false;
    answeredUnseen.add(frame);
    dialog.ok();
    return true;
  };

  /** Tab stays among the buttons. The program's own keys count as if they were pressed in the page. */
  const keepInPlace = (layer: HTMLElement, frame: HTMLElement, pressed: KeyboardEvent) => {
    const { altKey, ctrlKey, key, metaKey, shiftKey } = pressed;
    const isEditing = !altKey && /^([acvxyz]|Arrow.+|Home|End|Backspace|Delete)$/i.test(key);
    if (key === "Tab" && !ctrlKey) {
      const stops = [...layer.querySelectorAll<HTMLElement>("input, button")];
      const index = stops.indexOf(document.activeElement as HTMLElement);
      stops.at((index + (shiftKey ? -1 : 1)) % stops.length)?.focus();
    } else if (/^F\d+$/.test(key) || ((altKey || ctrlKey || metaKey) && !isEditing)) {
      frame.dispatchEvent(new CustomEvent("key-above", { detail: pressed }));
    } else return;
    pressed.preventDefault();
  };

  const showPageDialog = (frame: HTMLElement, event: DialogEvent) => {
    event.preventDefault();
    if (fullScreen.isFilledBy(frame)) void fullScreen.leave();
    if (silenced.has(frame)) return event.dialog.cancel();
    const place = frame.hasAttribute("asks-in-place") ? dialogPlaces.over(frame) : null;
    const isAnswered = place !== null && answerUnseen(frame, event);
    const layer = element("dialog");
    layer.className = "ask";
    const text = element("input");
    text.value = event.defaultPromptText ?? "";
    const { dialogTexts } = globalThis as { dialogTexts?: DialogTexts };
    const confirm = element("button", event.action ?? dialogTexts?.ok ?? "OK");
    const cancel = element("button", dialogTexts?.cancel ?? "Cancel");
    cancel.toggleAttribute("autofocus", event.action !== undefined);
    const footer = element("footer");
    footer.append(...(event.messageType === "alert" ? [confirm] : [cancel, confirm]));
    if (known.has(frame)) {
      const silence = element("button", dialogTexts?.dontAskAgain ?? "Don't ask again");
      silence.addEventListener("click", () => {
        silenced.add(frame);
        layer.close();
      });
      footer.prepend(silence);
    }
    known.add(frame);
    layer.append(element("style", style));
    if (frame.ariaLabel) layer.append(element("h1", frame.ariaLabel));
    layer.append(element("p", event.messageText));
    if (event.messageType === "prompt") layer.append(text);
    layer.append(footer);

    let isConfirmed = event.messageType === "alert";
    const agree = () => {
      isConfirmed = true;
      layer.close();
    };
    // Nobody may answer the program in the user's place.
    if (!isAnswered && !event.action) {
      const question = { type: event.messageType, text: event.messageText };
      const answer = (isAgreed: boolean, typed = text.value) => {
        text.value = typed;
        if (isAgreed) agree();
        else layer.close();
      };
      open.set(frame, { question, answer });
    }
    confirm.addEventListener("click", agree);
    cancel.addEventListener("click", () => layer.close());
    // After a press beside the buttons none of them has the keyboard.
    layer.addEventListener("keydown", ({ key, target }) => {
      if (key === "Enter" && !event.action && !(target instanceof HTMLButtonElement)) agree();
      // Before the whole window a dialog does so by itself.
      if (key === "Escape" && place) layer.close();
    });
    if (place) layer.addEventListener("keydown", (pressed) => keepInPlace(layer, frame, pressed));
    layer.addEventListener("close", () => {
      layer.remove();
      const isLast = !place?.querySelector(".ask");
      if (isLast) place?.dispatchEvent(new Event("empty"));
      // The user may be writing in another page.
      const isFree = document.activeElement === document.body || document.activeElement === frame;
      if (!place || (isLast && isFree)) frame.focus();
      else if (isFree) dialogPlaces.takeKeys(place);
      if (isAnswered) return;
      open.delete(frame);
      if (isConfirmed) event.dialog.ok(text.value);
      else event.dialog.cancel();
    });
    const forget = () => {
      silenced.delete(frame);
      answeredUnseen.delete(frame);
    };
    // Its next document may ask anew.
    frame.addEventListener("loadcommit", forget, { once: true });
    // It may have more to ask, and could not leave before that.
    const leave = () => {
      silenced.add(frame);
      layer.close();
    };
    frame.addEventListener("leave", leave, { once: true });
    // Nobody waits for an answer any more.
    for (const name of ["loadcommit", "removed"]) {
      frame.addEventListener(name, () => layer.close(), { once: true });
    }
    if (place) {
      place.append(layer);
      // `show` would take the keyboard, and the user may be writing in another page.
      layer.open = true;
      return;
    }
    document.body.append(layer);
    layer.showModal();
    if (event.messageType === "prompt") text.select();
    else if (!event.action) confirm.focus();
  };
  const pageQuestions: PageQuestions = {
    find: (frame) => (frame && open.get(frame)?.question) ?? null,
    answer(frame, ...given) {
      const asked = frame && open.get(frame);
      asked?.answer(...given);
      return asked?.question ?? null;
    },
  };
  Object.assign(globalThis, { showPageDialog, pageQuestions });
}
