import type { DialogPlaces } from "../windows/dialog-places.ts";
import type { Question, QuestionCard } from "../windows/question-card.ts";

/** What a page asks by `alert`, `confirm` or `prompt`; it stands still until the answer. Or what the program asks. */
export interface DialogEvent extends Event {
  messageType: "alert" | "confirm" | "prompt";
  messageText: string;
  /** Of the document that asks. */
  url?: string;
  defaultPromptText?: string;
  /** Only the program names it: the word on the button that agrees. */
  action?: string;
  dialog: { ok(text?: string): void; cancel(): void };
}

/**
 * Runs in the host page, after `installQuestionCards`, and gives it `showPageDialog`: Chromium would answer the page by
 * itself, and nobody would see the question.
 */
export function installPageDialogs() {
  const { dialogPlaces, showQuestion } = globalThis as unknown as {
    dialogPlaces: DialogPlaces;
    showQuestion(frame: HTMLElement, question: Question): QuestionCard;
  };
  /** Frames that have asked before. One that never stops would keep the user from the whole window. */
  const known = new WeakSet<HTMLElement>();
  const silenced = new WeakSet<HTMLElement>();
  const answeredUnseen = new WeakSet<HTMLElement>();

  /** Other pages of its site stand still with the one that asks, and the user would not know why. */
  const answerUnseen = (frame: HTMLElement, { messageType, dialog }: DialogEvent): boolean => {
    const isInPlace = frame.hasAttribute("asks-in-place");
    const mayWait = messageType !== "alert" || !isInPlace || dialogPlaces.isSeen(frame);
    if (mayWait || answeredUnseen.has(frame)) return false;
    answeredUnseen.add(frame);
    dialog.ok();
    return true;
  };

  const showPageDialog = (frame: HTMLElement, event: DialogEvent) => {
    event.preventDefault();
    if (silenced.has(frame)) return event.dialog.cancel();
    const { messageType: type, messageText: text, defaultPromptText, action, dialog } = event;
    const isAnswered = answerUnseen(frame, event);
    const isInPlace = frame.hasAttribute("asks-in-place");
    const isSite = isInPlace && /^https?:/.test(event.url ?? "");
    const silence = () => void silenced.add(frame);
    const card = showQuestion(frame, {
      type: isAnswered || action ? null : type,
      asker: isSite ? new URL(event.url ?? "").host : undefined,
      text,
      fields: type === "prompt" ? [{ value: defaultPromptText }] : [],
      confirm: action,
      canDecline: type !== "alert",
      isByButton: action !== undefined,
      // The program's own page asks only when the user wants something.
      ...(isInPlace && known.has(frame) && { silence }),
      ended(typed) {
        if (isAnswered) return;
        if (typed) dialog.ok(typed[0] ?? "");
        else dialog.cancel();
      },
    });
    known.add(frame);
    const forget = () => {
      silenced.delete(frame);
      answeredUnseen.delete(frame);
    };
    // Its next document may ask anew.
    frame.addEventListener("arrives", forget, { once: true });
    // It may have more to ask, and could not leave before that.
    const leave = () => {
      silence();
      card.close();
    };
    frame.addEventListener("leave", leave, { once: true });
    // Nobody waits for an answer any more.
    for (const name of ["arrives", "removed"]) {
      frame.addEventListener(name, () => card.close(), { once: true });
    }
  };
  Object.assign(globalThis, { showPageDialog });
}
