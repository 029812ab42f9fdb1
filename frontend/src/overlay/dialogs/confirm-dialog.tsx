/*
 * Asks a question with up to three answers and sends the chosen one to the opener as "cancel",
 * "secondary" or "confirm". Confirming can be held back by a countdown, by a text that has to be
 * typed, or by an answer still being carried out; the button and the Enter key pass the same
 * check. The typed text belongs to one question, so a dialog that is reused for another starts
 * with an empty field. The arrow keys move between the buttons.
 */
import { t } from "@lingui/core/macro";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import styled from "styled-components";
import { foldLetters } from "#shared/fold-letters.ts";
import { takeKeyboard } from "#shared/runtime/ground/page/focus.ts";
import { isComposingKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import { Button, DangerButton, PrimaryButton } from "../../components/button/button.tsx";
import { TextInput } from "../../components/field/text-input.ts";
import { FieldError } from "../../components/form/field-parts.tsx";
import { DialogText } from "../../components/modal/dialog-speech.tsx";
import { ModalBody, ModalHeader } from "../../components/modal/modal-header.tsx";
import { WithBold } from "../../components/text/with-bold.tsx";
import { spacing } from "../../components/tokens/sizes.ts";
import type { PanelContentProps } from "../panel-content.ts";
import { DialogButtons } from "./dialog-buttons.ts";
import { useCountdown } from "./use-countdown.ts";

export interface ConfirmDialogFields {
  title: string;
  description?: string;
  confirmLabel?: string;
  cancelLabel?: string;
  /** Adds a third answer. */
  secondaryLabel?: string;
  danger?: boolean;
  /** The answer is being carried out: nothing can be answered meanwhile. */
  loading?: boolean;
  /** Why the last answer could not be carried out. */
  failure?: string;
  /** Has to be typed before the dialog can be confirmed. */
  confirmMatch?: string;
  /** Said to whoever confirms with another text. The description then asks for the text. */
  mismatchMessage?: string;
  /** How long the confirm button stays disabled. */
  holdSeconds?: number;
  /**
   * Takes away the button only. Closing from the header still answers "cancel".
   */
  hideCancel?: boolean;
  /**
   * Where the keyboard goes first. With a text to type it is the field, whatever is set here.
   */
  autoFocus?: "cancel" | "secondary" | "confirm" | "input";
}

/**
 * Blanks in the text to type are shown as they are, since the user has to copy it.
 */
const Match = styled.div`
  display: grid;
  gap: ${spacing.md}px;
  margin-top: ${spacing.lg}px;

  b {
    color: var(--text-primary);
    font-weight: 500;
    white-space: pre-wrap;
  }
`;

const Failure = styled(FieldError)`
  margin-top: ${spacing.lg}px;
`;

/**
 * With a third answer, cancelling moves to the left, away from the other two.
 */
const CancelButton = styled(Button)`
  &[data-apart] {
    margin-right: auto;
  }
`;

/** A question. Its opener decides what each answer does, and closes it. */
export function ConfirmDialog({
  title,
  description,
  confirmLabel = t`Confirm`,
  cancelLabel = t`Cancel`,
  secondaryLabel,
  danger = false,
  loading = false,
  failure,
  confirmMatch,
  mismatchMessage,
  holdSeconds = 0,
  hideCancel = false,
  autoFocus = "cancel",
  onAction,
}: ConfirmDialogFields & PanelContentProps) {
  const input = useRef<HTMLInputElement>(null);
  const cancelButton = useRef<HTMLButtonElement>(null);
  const secondaryButton = useRef<HTMLButtonElement>(null);
  const confirmButton = useRef<HTMLButtonElement>(null);

  // Tells questions apart by content. Rendering again with the same texts gives an equal string,
  // so the typed text survives; another title makes it a new question.
  const question = JSON.stringify([title, description, confirmMatch, holdSeconds]);
  const remaining = useCountdown(holdSeconds, question);
  // Stored with its question, so text typed for an earlier one is ignored from the first render of
  // the next, with no effect needed to clear it.
  const [typed, setTyped] = useState({ question, text: "" });
  const typedText = typed.question === question ? typed.text : "";
  // The text that was refused, not a mere flag: the message shows while the field still holds it
  // and goes away with the next change.
  const [mistyped, setMistyped] = useState<string | null>(null);
  const isMatched = !confirmMatch || isSameText(typedText, confirmMatch);
  // With a mismatch message, any text that isn't blank enables the button, so that confirming can
  // explain the refusal. If "Sales" is expected and "Sale" typed, the button works with a message
  // and stays disabled without one.
  const canTry = isMatched || Boolean(mismatchMessage && typedText.trim());
  const canConfirm = !loading && canTry && remaining === 0;
  // Decides only whether the button carries the "Enter" hint. The key itself is handled in
  // onKeyDown.
  const confirmsOnEnter = canConfirm && (autoFocus === "confirm" || Boolean(confirmMatch));

  // A failed answer gives the keyboard back, which the disabled buttons have lost.
  // biome-ignore lint/correctness/useExhaustiveDependencies: another title is another question
  useEffect(() => {
    const fields = {
      cancel: cancelButton,
      secondary: secondaryButton,
      confirm: confirmButton,
      input,
    };
    // The effect hands back the result of takeKeyboard as its cleanup, so that must run before the
    // keyboard is taken again.
    return takeKeyboard(() => fields[confirmMatch ? "input" : autoFocus].current?.focus());
  }, [autoFocus, confirmMatch, title, loading]);

  const answer = (type: "cancel" | "secondary" | "confirm") => {
    // The header can still be clicked while an answer is being carried out, so the check has to be
    // here and not only on the buttons.
    if (!loading) onAction({ type });
  };
  const confirm = () => {
    if (!canConfirm) return;
    if (isMatched) return answer("confirm");
    // A wrong text is never sent to the opener. It is noted for the message, and the field gets
    // the focus back for another try.
    setMistyped(typedText);
    input.current?.focus();
  };

  const onKeyDown = (event: KeyboardEvent) => {
    // An Enter that accepts a suggestion of an input method belongs to the text and must not
    // confirm.
    if (isComposingKey(event.nativeEvent)) return;
    // A button that isn't drawn has an empty ref and drops out, so the arrows step over it.
    const buttons = [cancelButton, secondaryButton, confirmButton].flatMap(
      ({ current }) => current ?? [],
    );
    const focused = buttons.indexOf(document.activeElement as HTMLButtonElement);
    // With a button focused, Enter is left to the browser, which clicks that button. Otherwise
    // Enter on the cancel button would confirm.
    if (event.key === "Enter" && !event.shiftKey && canConfirm && focused < 0) {
      event.preventDefault();
      confirm();
    }
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    if (step && focused >= 0) {
      event.preventDefault();
      // Goes round at both ends. With three buttons, left from the first gives -1, which at()
      // reads as the last; right from the last gives 3 % 3, the first.
      buttons.at((focused + step) % buttons.length)?.focus();
    }
  };

  const ConfirmButton = danger ? DangerButton : PrimaryButton;
  return (
    <>
      <ModalHeader title={title} onClose={() => answer("cancel")} />
      <ModalBody onKeyDown={onKeyDown}>
        {description && <DialogText>{description}</DialogText>}
        {confirmMatch && (
          <Match>
            {!mismatchMessage && (
              <DialogText>
                <WithBold text={t`Type <b>${confirmMatch}</b> to confirm`} />
              </DialogText>
            )}
            <TextInput
              ref={input}
              value={typedText}
              placeholder={confirmMatch}
              aria-label={confirmMatch}
              disabled={loading}
              onChange={({ target }) => setTyped({ question, text: target.value })}
            />
            {!isMatched && mistyped === typedText && (
              <FieldError role="alert">{mismatchMessage}</FieldError>
            )}
          </Match>
        )}
        {failure && !loading && <Failure role="alert">{failure}</Failure>}
        <DialogButtons>
          {!hideCancel && (
            <CancelButton
              ref={cancelButton}
              data-apart={secondaryLabel ? "" : undefined}
              disabled={loading}
              onClick={() => answer("cancel")}
            >
              {cancelLabel}
            </CancelButton>
          )}
          {secondaryLabel && (
            <Button
              ref={secondaryButton}
              disabled={loading}
              subtitle={autoFocus === "secondary" ? "Enter" : undefined}
              onClick={() => answer("secondary")}
            >
              {secondaryLabel}
            </Button>
          )}
          <ConfirmButton
            ref={confirmButton}
            disabled={!canConfirm}
            loading={loading}
            subtitle={confirmsOnEnter ? "Enter" : undefined}
            onClick={confirm}
          >
            {remaining > 0 ? `${confirmLabel} (${remaining})` : confirmLabel}
          </ConfirmButton>
        </DialogButtons>
      </ModalBody>
    </>
  );
}

/** Keyboards write other quotes and capitals than a name has, and phones add a blank. */
function isSameText(typed: string, expected: string): boolean {
  // Both sides are treated alike, so a blank at the end of the expected text doesn't have to be
  // typed.
  return foldLetters(typed).trim() === foldLetters(expected).trim();
}
