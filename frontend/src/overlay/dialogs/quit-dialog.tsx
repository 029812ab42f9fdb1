/*
 * Asks before quitting and lists what would be lost: terminals, typed text, downloads and uploads,
 * each only if there is any. With several windows it also offers to close just this one, and the
 * wording changes, since terminals and downloads then end only with a full quit. The answer leaves
 * through onAction as cancel, close-window or quit-app. After mounting, the dialog focuses the
 * preferred answer and then reports that it is drawn.
 */
import { t } from "@lingui/core/macro";
import { useEffect, useRef } from "react";
import styled from "styled-components";
import { listBelow } from "#shared/list-below.ts";
import { formatShortcutDisplay } from "#shared/runtime/ground/shortcuts/shortcut-display.ts";
import type { QuitRequest } from "#shared/types/shell-dialogs.ts";
import { Button, PrimaryButton } from "../../components/button/button.tsx";
import { DialogText } from "../../components/modal/dialog-speech.tsx";
import { ModalBody, ModalHeader } from "../../components/modal/modal-header.tsx";
import { spacing } from "../../components/tokens/sizes.ts";
import type { PanelContentProps } from "../panel-content.ts";
import { DialogButtons } from "./dialog-buttons.ts";

/**
 * Sized in em, so the hint stays slightly smaller than the button text around it.
 */
const KeyHint = styled.span`
  font-size: 0.92em;
  opacity: 0.6;
`;

const Note = styled(DialogText)`
  margin-top: ${spacing.md}px;
`;

/** Asks whether to quit the program or, with several windows, to close only this one. */
export function QuitDialog({
  windowCount,
  endingShells,
  typedPages,
  downloads,
  uploads,
  onAction,
}: PanelContentProps & QuitRequest) {
  // Includes this window in the count: 1 means that closing it and quitting come to the same, so
  // only the quit button is shown.
  const hasOtherWindows = windowCount > 1;
  const reopenKeys = formatShortcutDisplay("mod+shift+t");
  // Goes to the milder answer: "Close window" if there are other windows, otherwise "Quit Tovane".
  // The focus is set only on mounting, so a later change of windowCount moves the ref but not the
  // focus.
  const preferred = useRef<HTMLButtonElement>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: once is enough.
  useEffect(() => {
    // The focus comes before the "drawn" message, so whoever waits for that message finds Enter
    // already leading to the preferred button.
    preferred.current?.focus();
    onAction({ type: "drawn" });
  }, []);

  return (
    <>
      <ModalHeader title={t`Quit Tovane?`} onClose={() => onAction({ type: "cancel" })} />
      <ModalBody>
        <DialogText>
          {hasOtherWindows
            ? t`All ${windowCount} windows will close. They open again with the next start.`
            : t`The window opens again with the next start.`}
        </DialogText>
        {hasOtherWindows && (
          <Note>{t`If you close only this window, ${reopenKeys} brings it back.`}</Note>
        )}
        {endingShells.length > 0 && (
          <Note>
            {listBelow(
              hasOtherWindows
                ? t`Terminals on this device end only with "Quit Tovane":`
                : t`Terminals on this device end now:`,
              endingShells,
            )}
          </Note>
        )}
        {typedPages.length > 0 && (
          <Note>{listBelow(t`What you have typed in these pages may be lost:`, typedPages)}</Note>
        )}
        {downloads.length > 0 && (
          <Note>
            {listBelow(
              hasOtherWindows
                ? t`Downloads end only with "Quit Tovane":`
                : t`These downloads end now:`,
              downloads,
            )}
          </Note>
        )}
        {uploads.length > 0 && (
          <Note>{listBelow(t`These files would not arrive in the drive:`, uploads)}</Note>
        )}
        <DialogButtons>
          {hasOtherWindows && (
            <Button ref={preferred} onClick={() => onAction({ type: "close-window" })}>
              {t`Close window`} <KeyHint>↵</KeyHint>
            </Button>
          )}
          <PrimaryButton
            ref={hasOtherWindows ? undefined : preferred}
            onClick={() => onAction({ type: "quit-app" })}
          >
            {t`Quit Tovane`} <KeyHint>{formatShortcutDisplay("mod+q")}</KeyHint>
          </PrimaryButton>
        </DialogButtons>
      </ModalBody>
    </>
  );
}
