/*
 * Asks whether to log out, and names what would be lost by it. The opener first shows the dialog
 * as sending, then draws it again with whatever could not be sent; any loss turns the plain
 * question into a warning with a button of another label. The dialog itself remembers only the
 * checkbox, and answers with a close or a sign-out action.
 */
import { plural, t } from "@lingui/core/macro";
import { useLayoutEffect, useRef, useState } from "react";
import styled from "styled-components";
import { listBelow } from "#shared/list-below.ts";
import type { SignOutAction } from "#shared/types/account-panels.ts";
import { Button, DangerButton } from "../../components/button/button.tsx";
import { useSecondClickGuard } from "../../components/button/use-second-click-guard.ts";
import { DialogText } from "../../components/modal/dialog-speech.tsx";
import { ModalBody, ModalHeader } from "../../components/modal/modal-header.tsx";
import { spacing } from "../../components/tokens/sizes.ts";
import { DialogButtons } from "../dialogs/dialog-buttons.ts";

const Option = styled.label`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
  margin-top: ${spacing.lg}px;
  accent-color: var(--accent);
  user-select: none;

  input:focus-visible {
    box-shadow: 0 0 0 2px var(--border-visible);
  }
`;

const Note = styled(DialogText)`
  margin-top: ${spacing.md}px;
`;

/**
 * Left-out props mean that nothing is lost and nothing is being sent, so the plain question needs
 * only onAction.
 */
interface SignOutProps {
  allowComputerDisconnect?: boolean;
  /** What waits is being sent first. */
  isSending?: boolean;
  /** What could not be sent. */
  messages?: number;
  changes?: number;
  /** Nobody can tell whether there is more. */
  isUnreadable?: boolean;
  /** What was begun, and never sent or saved. */
  drafts?: number;
  /** The titles of web pages that hold typed text. */
  typedPages?: string[];
  /** The names of files on their way into the drive. */
  uploads?: string[];
  onAction(action: SignOutAction): void;
}

export function SignOut({
  allowComputerDisconnect = false,
  isSending = false,
  messages = 0,
  changes = 0,
  isUnreadable = false,
  drafts = 0,
  typedPages = [],
  uploads = [],
  onAction,
}: SignOutProps) {
  const [isChecked, setChecked] = useState(false);
  // The checkmark outlives a redraw that no longer offers the option, so it counts only together
  // with the offer.
  const disconnectComputer = allowComputerDisconnect && isChecked;
  // Each entry is a text or a falsy value, and the filter leaves just the texts, in this order.
  // With 2 messages, 1 change and 3 drafts there are two, shown one below the other.
  const losses = [
    lossText(messages, changes),
    isUnreadable && t`What this device has not sent yet can't be read, and would be lost.`,
    draftsText(drafts),
    typedPages.length > 0 &&
      listBelow(t`What you have typed in these pages would be lost:`, typedPages),
    uploads.length > 0 && listBelow(t`These files would not arrive in the drive:`, uploads),
  ].filter(Boolean);
  const hasLosses = losses.length > 0;
  const cancel = useRef<HTMLButtonElement>(null);
  // The guard hangs on the row in the capture phase, so it sees a click before the buttons do. It
  // is needed because the warning puts "Log out anyway" where "Log out" was a moment ago.
  const dropSecondClick = useSecondClickGuard(hasLosses);
  const close = () => onAction({ type: "close" });

  // The answer to the first question must not answer this one too, by an Enter that is still held.
  useLayoutEffect(() => {
    // Focus moves to Cancel as soon as there are losses, also when the dialog opens with them. As
    // a layout effect it runs before the new text is painted.
    if (hasLosses) cancel.current?.focus();
  }, [hasLosses]);

  // While sending, the status hides any losses and logging out is disabled, but Cancel and the
  // header's close still work. The note on tabs and pins goes with the plain question only.
  return (
    <>
      <ModalHeader title={t`Log out`} onClose={close} />
      <ModalBody>
        <DialogText role="status">
          {isSending
            ? t`Sending what has not been sent yet…`
            : hasLosses
              ? losses.join("\n")
              : t`Are you sure you want to sign out?`}
        </DialogText>
        {!isSending && !hasLosses && (
          <Note>{t`Open tabs, pins and what you have typed in web pages go from this device.`}</Note>
        )}
        {allowComputerDisconnect && (
          <Option>
            <input type="checkbox" checked={isChecked} onChange={() => setChecked(!isChecked)} />
            {t`Also disconnect this computer`}
          </Option>
        )}
        <DialogButtons onClickCapture={dropSecondClick}>
          <Button ref={cancel} onClick={close}>{t`Cancel`}</Button>
          <DangerButton
            disabled={isSending}
            onClick={() => onAction({ type: "sign-out", disconnectComputer })}
          >
            {hasLosses ? t`Log out anyway` : t`Log out`}
          </DangerButton>
        </DialogButtons>
      </ModalBody>
    </>
  );
}

/**
 * Gives one sentence for both counts, or null when both are 0, which the caller filters out. For 2
 * and 1 it reads "2 messages and 1 change could not be sent, and would be lost."
 */
function lossText(messages: number, changes: number): string | null {
  if (messages && changes) {
    // Each count picks its own plural form, so the two parts are put into words apart and joined
    // afterwards.
    const messagesText = plural(messages, { one: "# message", other: "# messages" });
    const changesText = plural(changes, { one: "# change", other: "# changes" });
    return t`${messagesText} and ${changesText} could not be sent, and would be lost.`;
  }
  if (messages) {
    return plural(messages, {
      one: "# message could not be sent, and would be lost.",
      other: "# messages could not be sent, and would be lost.",
    });
  }
  // No messages are left to report here, so a count of 0 changes means that nothing was lost.
  if (!changes) return null;
  return plural(changes, {
    one: "# change could not be sent, and would be lost.",
    other: "# changes could not be sent, and would be lost.",
  });
}

/**
 * Returns null for 0, as the plural forms would otherwise yield "0 unsent drafts would be lost."
 * and turn the question into a warning.
 */
function draftsText(drafts: number): string | null {
  if (!drafts) return null;
  return plural(drafts, {
    one: "# unsent draft would be lost.",
    other: "# unsent drafts would be lost.",
  });
}
