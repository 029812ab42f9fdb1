import { t } from "@lingui/core/macro";
import { PrimaryButton } from "../../components/button/button.tsx";
import { ModalBody, ModalHeader } from "../../components/modal/modal-header.tsx";
import type { PanelContentProps } from "../panel-content.ts";
import { DialogButtons, DialogText } from "./dialog-buttons.ts";

/** A card of the announcements, opened. */
export function Announcement(props: PanelContentProps & { title: string; subtitle: string }) {
  const close = () => props.onAction({ type: "close" });
  return (
    <>
      <ModalHeader title={props.title} onClose={close} />
      <ModalBody>
        {props.subtitle && <DialogText>{props.subtitle}</DialogText>}
        <DialogButtons>
          <PrimaryButton onClick={close}>{t`Got it`}</PrimaryButton>
        </DialogButtons>
      </ModalBody>
    </>
  );
}
