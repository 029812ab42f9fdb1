import type { DialogTexts, PageQuestion } from "../../contract.ts";
import type { DialogPlaces } from "./dialog-places.ts";
import type { FullScreen } from "./full-screen.ts";

/** What a page wants to know of the user. */
export interface Question {
  /** Null for one that nobody may answer in the user's place, or waits for any more. */
  type: PageQuestion["type"] | null;
  /** Unless the frame has a name. */
  asker?: string;
  text: string;
  fields: { label?: string; value?: string; isSecret?: boolean }[];
  /** The button that agrees; unless given "OK". */
  confirm?: string;
  canDecline: boolean;
  /** Enter agrees to nothing: the page may have led the user to press it. */
  isByButton?: boolean;
  /** Offered as "Don't ask again". */
  silence?(): void;
  /** `typed` is null when the user declines, or the question is taken back. */
  ended(typed: string[] | null): void;
}

export interface QuestionCard {
  close(): void;
}

/** What frames ask now, for who answers in the user's place. */
export interface PageQuestions {
  find(frame: HTMLElement | undefined): PageQuestion | null;
  /** Passwords come from the user alone. */
  answer(frame: HTMLElement | undefined, isAgreed: boolean, text?: string): PageQuestion | null;
}

/** Runs in the host page, after `installDialogPlaces`, and gives it `showQuestion` and `pageQuestions`. */
export function installQuestionCards() {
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
    .ask label { display: block }
    .ask input { box-sizing: border-box; width: 100%; margin-bottom: 12px; font: inherit }
    .ask footer { display: flex; justify-content: flex-end; gap: 8px }
    .ask button { min-width: 72px; font: inherit }
  `;
  /** What the user presses several times is meant for the page, which may know where the button will lie. */
  const unseenMs = 500;
  const element = <Name extends keyof HTMLElementTagNameMap>(name: Name, text = "") => {
    const made = document.createElement(name);
    made.textContent = text;
    return made;
  };

  interface OpenQuestion {
    frame: HTMLElement;
    question: PageQuestion;
    answer(isAgreed: boolean, text?: string): void;
  }
  const open = new Set<OpenQuestion>();
  const findOpen = (frame: HTMLElement | undefined) =>
    [...open].find((asked) => asked.frame === frame);
  const pageQuestions: PageQuestions = {
    // Until a proxy is answered, no frame gets on.
    find: (frame) => (findOpen(frame) ?? findOpen(document.body))?.question ?? null,
    answer(frame, isAgreed, text) {
      const asked = findOpen(frame);
      if (!isAgreed || asked?.question.type !== "sign-in") asked?.answer(isAgreed, text);
      return asked?.question ?? null;
    },
  };

  /** Tab stays among the buttons. The program's own keys count as if they were pressed in the page. */
  const keepInPlace = (layer: HTMLElement, frame: HTMLElement, pressed: KeyboardEvent) => {
    const { altKey, code, ctrlKey, key, metaKey, shiftKey } = pressed;
    // Where a key writes no Latin letter, Chromium goes by its place.
    const name = (key > "\x7f" && /^Key([A-Z])$/.exec(code)?.[1]) || key;
    const isEditing = !altKey && /^([acvxyz]|Arrow.+|Home|End|Backspace|Delete)$/i.test(name);
    if (key === "Tab" && !ctrlKey) {
      const stops = [...layer.querySelectorAll<HTMLElement>("input, button")];
      const index = stops.indexOf(document.activeElement as HTMLElement);
      stops.at((index + (shiftKey ? -1 : 1)) % stops.length)?.focus();
    } else if (/^F\d+$/.test(key) || ((altKey || ctrlKey || metaKey) && !isEditing)) {
      frame.dispatchEvent(new CustomEvent("key-above", { detail: pressed }));
    } else return;
    pressed.preventDefault();
  };

  /** Lies above all frames of the window, or above its own alone when that has a place for it. */
  const showQuestion = (
    frame: HTMLElement,
    { type, asker, text, fields, confirm, canDecline, isByButton, silence, ended }: Question,
  ): QuestionCard => {
    if (fullScreen.isFilledBy(frame)) void fullScreen.leave();
    const place = frame.hasAttribute("asks-in-place") ? dialogPlaces.over(frame) : null;
    const { dialogTexts } = globalThis as { dialogTexts?: DialogTexts };
    const layer = element("dialog");
    layer.className = "ask";
    const inputs = fields.map(({ value = "", isSecret }) => {
      const input = element("input");
      if (isSecret) input.type = "password";
      input.value = value;
      // For when it has the keyboard: `select` would take that at once.
      input.setSelectionRange(0, value.length);
      return input;
    });
    const agreeing = element("button", confirm ?? dialogTexts?.ok ?? "OK");
    const declining = element("button", dialogTexts?.cancel ?? "Cancel");
    if (isByButton) declining.setAttribute("autofocus", "");
    const footer = element("footer");
    footer.append(...(canDecline ? [declining, agreeing] : [agreeing]));
    if (silence) {
      const silencing = element("button", dialogTexts?.dontAskAgain ?? "Don't ask again");
      silencing.addEventListener("click", () => {
        silence();
        layer.close();
      });
      footer.prepend(silencing);
    }
    layer.append(element("style", style));
    const heading = frame.ariaLabel || asker;
    if (heading) layer.append(element("h1", heading));
    layer.append(element("p", text));
    // The keyboard comes to a button, and a screen reader would say no more than "OK".
    layer.ariaLabel = heading || null;
    layer.ariaDescription = text;
    for (const [index, input] of inputs.entries()) {
      const label = element("label", fields[index]?.label);
      label.append(input);
      layer.append(label);
    }
    layer.append(footer);

    let seenAt = performance.now();
    place?.addEventListener("seen", () => {
      seenAt = performance.now();
    });
    let isAgreed = !canDecline;
    let hasEnded = false;
    /** To close the question gives the page the keyboard, and Chromium drops what is typed there before the answer. */
    const end = () => {
      if (!hasEnded) ended(isAgreed ? inputs.map(({ value }) => value) : null);
      hasEnded = true;
    };
    const close = () => {
      end();
      layer.close();
    };
    const agree = () => {
      isAgreed = true;
      close();
    };
    layer.addEventListener("cancel", end);
    const asked: OpenQuestion | null = type && {
      frame,
      question: { type, text },
      answer(isAgreed, typed) {
        if (typed !== undefined && inputs[0]) inputs[0].value = typed;
        if (isAgreed) agree();
        else layer.close();
      },
    };
    if (asked) open.add(asked);
    // A busy page can hold a press back until long after it was made.
    agreeing.addEventListener("click", ({ timeStamp: pressedAt }) => {
      if (!isByButton || pressedAt - seenAt >= unseenMs) return agree();
      seenAt = Math.max(seenAt, pressedAt);
    });
    declining.addEventListener("click", close);
    // It may open in the middle of a word, and the next blank or Enter is meant for the page. A frame of an advertisement
    // could ask for the end of a password. The program's own page asks for a text only when the user wants to write one.
    const isAwaited = type === "sign-in" || (fields.length > 0 && !place);
    const leaveOutTyping = (pressed: KeyboardEvent) => {
      const { key, repeat, timeStamp: pressedAt } = pressed;
      const isEnter = key === "Enter";
      const isTyping = !isAwaited && pressedAt - seenAt < unseenMs;
      if (!isTyping && !(repeat && isEnter)) return;
      if (key.length === 1 || isEnter) seenAt = Math.max(seenAt, pressedAt);
      if (!isEnter && (key !== " " || fields.length > 0)) return;
      pressed.preventDefault();
      pressed.stopImmediatePropagation();
    };
    layer.addEventListener("keydown", leaveOutTyping, { capture: true });
    // After a press beside the buttons none of them has the keyboard.
    layer.addEventListener("keydown", ({ key, target }) => {
      if (key === "Enter" && !isByButton && !(target instanceof HTMLButtonElement)) agree();
      // Before the whole window a dialog does so by itself.
      if (key === "Escape" && place) layer.close();
    });
    if (place) layer.addEventListener("keydown", (pressed) => keepInPlace(layer, frame, pressed));
    layer.addEventListener("close", () => {
      layer.remove();
      const isLast = !place?.querySelector(".ask");
      place?.dispatchEvent(new Event(isLast ? "empty" : "seen"));
      // The user may be writing in another page.
      const isFree = document.activeElement === document.body || document.activeElement === frame;
      if (!place || (isLast && isFree)) frame.focus();
      else if (isFree) dialogPlaces.takeKeys(place);
      if (asked) open.delete(asked);
      end();
    });
    if (place) {
      place.append(layer);
      // `show` would take the keyboard, and the user may be writing in another page.
      layer.open = true;
    } else {
      document.body.append(layer);
      layer.showModal();
      (inputs[0] ?? (isByButton ? declining : agreeing)).focus();
    }
    return { close: () => layer.close() };
  };
  Object.assign(globalThis, { showQuestion, pageQuestions });
}
