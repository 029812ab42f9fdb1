import { t } from "@lingui/core/macro";
import { useEffect, useRef } from "react";
import styled from "styled-components";
import { formatShortcutDisplay } from "#shared/runtime/ground/shortcuts/shortcut-display.ts";
import type { QuitRequest } from "#shared/types/shell-dialogs.ts";
import { Button, PrimaryButton } from "../../components/button/button.tsx";
import { DialogText } from "../../components/modal/dialog-speech.tsx";
import { ModalBody, ModalHeader } from "../../components/modal/modal-header.tsx";
import { spacing } from "../../components/tokens/sizes.ts";
import type { PanelContentProps } from "../panel-content.ts";
import { DialogButtons } from "./dialog-buttons.ts";

const KeyHint = styled.span`
  font-size: 0.92em;
  opacity: 0.6;
`;

const Losses = styled(DialogText)`
  margin-top: ${spacing.md}px;
`;

const maxNames = 5;
const maxNameLength = 80;

/** Asks whether to quit the program or, with several windows, to close only this one. */
export function QuitDialog({
  windowCount,
  endingShells,
  typedPages,
  onAction,
}: PanelContentProps & QuitRequest) {
  const hasOtherWindows = windowCount > 1;
  const preferred = useRef<HTMLButtonElement>(null);

  useEffect(() => preferred.current?.focus(), []);

  return (
    <>
      <ModalHeader title={t`Quit Tovane?`} onClose={() => onAction({ type: "cancel" })} />
      <ModalBody>
        <DialogText>
          {hasOtherWindows
            ? t`All ${windowCount} windows will close. They open again with the next start.`
            : t`The window opens again with the next start.`}
        </DialogText>
        {endingShells.length > 0 && (
          <Losses>{listBelow(t`Terminals on this device end now:`, endingShells)}</Losses>
        )}
        {typedPages.length > 0 && (
          <Losses>
            {listBelow(t`What you have typed in these pages may be lost:`, typedPages)}
          </Losses>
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

function listBelow(title: string, names: string[]): string {
  const shown = names.slice(0, maxNames).map((name) => name.slice(0, maxNameLength));
  if (names.length > maxNames) shown.push("…");
  return [title, ...shown].join("\n");
}
