import { useEffect, useRef } from "react";
import styled from "styled-components";
import { Button, PrimaryButton } from "../../components/button/button.tsx";
import { DialogText } from "../../components/modal/dialog-speech.tsx";
import { ModalBody, ModalHeader } from "../../components/modal/modal-header.tsx";
import type { PanelContentProps } from "../panel-content.ts";
import { DialogButtons } from "./dialog-buttons.ts";

const KeyHint = styled.span`
  font-size: 0.92em;
  opacity: 0.6;
`;

/** Asks whether to quit the program or, with several windows, to close only this one. */
export function QuitDialog({ windowCount, onAction }: PanelContentProps & { windowCount: number }) {
  const hasOtherWindows = windowCount > 1;
  const preferred = useRef<HTMLButtonElement>(null);

  useEffect(() => preferred.current?.focus(), []);

  return (
    <>
      <ModalHeader title="Quit Tovane?" onClose={() => onAction({ type: "cancel" })} />
      <ModalBody>
        <DialogText>
          {hasOtherWindows
            ? `All ${windowCount} windows will close and open browser tabs will be lost.`
            : "Open browser tabs will be lost."}
        </DialogText>
        <DialogButtons>
          {hasOtherWindows && (
            <Button ref={preferred} onClick={() => onAction({ type: "close-window" })}>
              Close window <KeyHint>↵</KeyHint>
            </Button>
          )}
          <PrimaryButton
            ref={hasOtherWindows ? undefined : preferred}
            onClick={() => onAction({ type: "quit-app" })}
          >
            Quit Tovane <KeyHint>⌘Q</KeyHint>
          </PrimaryButton>
        </DialogButtons>
      </ModalBody>
    </>
  );
}
