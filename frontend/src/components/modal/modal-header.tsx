import { t } from "@lingui/core/macro";
import { XIcon } from "@phosphor-icons/react/X";
import type { ReactNode } from "react";
import styled from "styled-components";
import { IconButton } from "../button/icon-button.tsx";
import { spacing } from "../tokens/sizes.ts";
import { Tooltip } from "../tooltip/tooltip.tsx";
import { useSpokenPart } from "./dialog-speech.tsx";

const Bar = styled.header`
  display: flex;
  flex: none;
  align-items: center;
  justify-content: space-between;
  gap: ${spacing.lg}px;
  padding: ${spacing.lg}px ${spacing.lg}px ${spacing.lg}px ${spacing.xl}px;
  border-bottom: 1px solid var(--border);
`;

/** Whole, however long: it may name what is about to be deleted. */
const Title = styled.h2`
  min-width: 0;
  font-size: 15px;
  font-weight: 600;
  overflow-wrap: anywhere;
`;

const Leading = styled.div`
  position: absolute;
  top: 14px;
  left: 16px;
  z-index: 1;
`;

const FloatingClose = styled.div`
  position: absolute;
  top: 14px;
  right: 14px;
  z-index: 1;
`;

interface CloseButtonProps {
  /** Shown beside the button while the pointer is on it. */
  closeKey?: string;
  onClose(): void;
}

type ModalHeaderProps = CloseButtonProps &
  ({ variant?: "bar"; title: ReactNode } | { variant: "floating"; leading?: ReactNode });

/** The top of a dialog: a bar with its title, or just a close button over its content. */
export function ModalHeader(props: ModalHeaderProps) {
  if (props.variant !== "floating") return <TitleBar {...props} />;
  return (
    <>
      {props.leading && <Leading>{props.leading}</Leading>}
      <FloatingClose>
        <CloseButton {...props} />
      </FloatingClose>
    </>
  );
}

function TitleBar({ title, ...closing }: { title: ReactNode } & CloseButtonProps) {
  const id = useSpokenPart("title");
  return (
    <Bar>
      <Title id={id}>{title}</Title>
      <CloseButton {...closing} />
    </Bar>
  );
}

function CloseButton({ closeKey, onClose }: CloseButtonProps) {
  const button = (
    <IconButton $variant="plain" aria-label={t`Close`} onClick={onClose}>
      <XIcon size={14} />
    </IconButton>
  );
  if (!closeKey) return button;
  return (
    <Tooltip content={t`Close`} shortcut={closeKey}>
      {button}
    </Tooltip>
  );
}

/** The fields and texts under the header. */
export const ModalBody = styled.div`
  flex: 1;
  min-height: 0;
  padding: ${spacing.xl}px;
  overflow: auto;
`;

/** A form that fills a dialog. What stands below its `ModalFields` stays in sight, however low the window is. */
export const ModalForm = styled.form`
  display: flex;
  flex: 1;
  flex-direction: column;
  min-height: 0;
`;

export const ModalFields = styled(ModalBody)`
  display: grid;
  gap: ${spacing.xl}px;
`;
