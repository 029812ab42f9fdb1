/*
 * Shows a title and, if there is one, a subtitle; the header and the button both send the same
 * close action.
 */
import { t } from "@lingui/core/macro";
import styled from "styled-components";
import { PrimaryButton } from "../../components/button/button.tsx";
import { ModalBody, ModalHeader } from "../../components/modal/modal-header.tsx";
import type { PanelContentProps } from "../panel-content.ts";
import { DialogFooter } from "./dialog-buttons.ts";

/**
 * Breaks even within a word, so a long one without blanks can't run out of the dialog.
 */
const Subtitle = styled.p`
  font-size: 14px;
  font-weight: 500;
  line-height: 1.5;
  overflow-wrap: anywhere;
`;

/** A card of the announcements, opened. */
export function Announcement(props: PanelContentProps & { title: string; subtitle: string }) {
  const close = () => props.onAction({ type: "close" });
  return (
    <>
      <ModalHeader title={props.title} onClose={close} />
      <ModalBody>{props.subtitle && <Subtitle>{props.subtitle}</Subtitle>}</ModalBody>
      <DialogFooter>
        <PrimaryButton onClick={close}>{t`Got it`}</PrimaryButton>
      </DialogFooter>
    </>
  );
}
