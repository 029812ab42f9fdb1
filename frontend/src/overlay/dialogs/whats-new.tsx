import { t } from "@lingui/core/macro";
import styled from "styled-components";
import { PrimaryButton } from "../../components/button/button.tsx";
import { ModalBody, ModalHeader } from "../../components/modal/modal-header.tsx";
import type { PanelContentProps } from "../panel-content.ts";
import { DialogButtons, DialogText } from "./dialog-buttons.ts";

const Body = styled(ModalBody)`
  display: flex;
  flex-direction: column;
`;

/** In a low window the notes give way, not the button below them. */
const Notes = styled(DialogText)`
  max-height: 60vh;
  overflow: auto;
  white-space: pre-wrap;
`;

/** The release notes of an update, as plain text. */
export function WhatsNew(props: PanelContentProps & { title: string; body: string }) {
  const close = () => props.onAction({ type: "close" });
  return (
    <>
      <ModalHeader title={props.title} onClose={close} />
      <Body>
        <Notes>{props.body}</Notes>
        <DialogButtons>
          <PrimaryButton onClick={close}>{t`Done`}</PrimaryButton>
        </DialogButtons>
      </Body>
    </>
  );
}
