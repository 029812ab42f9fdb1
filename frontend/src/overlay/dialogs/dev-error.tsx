import styled from "styled-components";
import { Button, PrimaryButton } from "../../components/button/button.tsx";
import { ModalBody, ModalHeader } from "../../components/modal/modal-header.tsx";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import type { PanelContentProps } from "../panel-content.ts";
import { DialogButtons, DialogText } from "./dialog-buttons.ts";

export interface DevErrorFields {
  title: string;
  message: string;
  stack?: string;
  /** The file and line. */
  source?: string;
  hint?: string;
  canReload: boolean;
}

const Trace = styled.pre`
  max-height: 320px;
  margin-top: ${spacing.lg}px;
  overflow: auto;
  color: var(--text-muted);
  font: ${fontSizes.small}px / 1.5 var(--font-mono);
  white-space: pre-wrap;
  overflow-wrap: anywhere;
`;

/** An error for a developer to read; in English, like its stack. */
export function DevError(props: DevErrorFields & PanelContentProps) {
  const { title, message, stack, source, hint, canReload, onAction } = props;
  return (
    <>
      <ModalHeader
        title={hint ? `${title} (${hint})` : title}
        onClose={() => onAction({ type: "dismiss" })}
      />
      <ModalBody>
        <DialogText>{message || "(no message)"}</DialogText>
        {source && <Trace>{source}</Trace>}
        {stack && <Trace>{stack}</Trace>}
        <DialogButtons>
          <Button onClick={() => onAction({ type: "copy" })}>Copy details</Button>
          {canReload && (
            <PrimaryButton onClick={() => onAction({ type: "reload" })}>Reload</PrimaryButton>
          )}
        </DialogButtons>
      </ModalBody>
    </>
  );
}
