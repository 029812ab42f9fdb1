/*
 * Shows release notes, given as Markdown, under their title. The header and the Done button send
 * the same close action.
 */
import { t } from "@lingui/core/macro";
import styled from "styled-components";
import { PrimaryButton } from "../../components/button/button.tsx";
import { ModalHeader } from "../../components/modal/modal-header.tsx";
import { MarkdownPiece } from "../../transcript/index.ts";
import type { PanelContentProps } from "../panel-content.ts";
import { DialogFooter } from "./dialog-buttons.ts";
import { MarkdownModalBody } from "./markdown-modal-body.ts";

/**
 * Limits the notes to 60% of the window's height. The footer is a sibling and not part of them, so
 * long notes do not push the Done button out of view.
 */
const Notes = styled(MarkdownModalBody)`
  max-height: 60vh;
`;

/** The release notes of an update. */
export function WhatsNew(props: PanelContentProps & { title: string; body: string }) {
  const close = () => props.onAction({ type: "close" });
  return (
    <>
      <ModalHeader title={props.title} onClose={close} />
      <Notes data-selectable="true">
        <MarkdownPiece text={props.body} />
      </Notes>
      <DialogFooter>
        <PrimaryButton onClick={close}>{t`Done`}</PrimaryButton>
      </DialogFooter>
    </>
  );
}
