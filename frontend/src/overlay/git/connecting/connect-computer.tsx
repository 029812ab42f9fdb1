import { t } from "@lingui/core/macro";
import { PrimaryButton } from "../../../components/button/button.tsx";
import { DialogText } from "../../../components/modal/dialog-speech.tsx";
import { ModalBody, ModalHeader } from "../../../components/modal/modal-header.tsx";
import { DialogButtons } from "../../dialogs/dialog-buttons.ts";
import type { PanelContentProps } from "../../panel-content.ts";

/** Tells how another device becomes a computer of the space. */
export function ConnectComputer({ onAction }: PanelContentProps) {
  return (
    <>
      <ModalHeader title={t`Connect a computer`} onClose={() => onAction({ type: "close" })} />
      <ModalBody>
        <DialogText>
          {t`Install Tovane on the device you want to connect, sign in, and open this space. It will show up here automatically.`}
        </DialogText>
        <DialogButtons>
          <PrimaryButton onClick={() => onAction({ type: "open-download" })}>
            {t`Get it for another device`}
          </PrimaryButton>
        </DialogButtons>
      </ModalBody>
    </>
  );
}
