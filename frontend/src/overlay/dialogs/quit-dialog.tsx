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

const EndingShells = styled(DialogText)`
  margin-top: ${spacing.md}px;
`;

const maxCommands = 5;
const maxCommandLength = 80;

/** Asks whether to quit the program or, with several windows, to close only this one. */
export function QuitDialog({
  windowCount,
  endingShells,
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
        {endingShells.length > 0 && <EndingShells>{textOfEndingShells(endingShells)}</EndingShells>}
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

function textOfEndingShells(commands: string[]): string {
  const shown = commands.slice(0, maxCommands).map((command) => command.slice(0, maxCommandLength));
  if (commands.length > maxCommands) shown.push("…");
  return [t`Terminals on this device end now:`, ...shown].join("\n");
}
