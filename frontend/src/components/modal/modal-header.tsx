import { t } from "@lingui/core/macro";
import { XIcon } from "@phosphor-icons/react/X";
import { type ReactNode, useContext, useId, useLayoutEffect } from "react";
import styled from "styled-components";
import { smoothCorners } from "../tokens/corners.ts";
import { spacing } from "../tokens/sizes.ts";
import { DialogTitleId } from "./modal.tsx";

const Bar = styled.header`
  display: flex;
  flex: none;
  align-items: center;
  justify-content: space-between;
  gap: ${spacing.lg}px;
  padding: ${spacing.lg}px ${spacing.lg}px ${spacing.lg}px ${spacing.xl}px;
  border-bottom: 1px solid var(--border);
`;

const Title = styled.h2`
  overflow: hidden;
  font-size: 15px;
  font-weight: 600;
  text-overflow: ellipsis;
  white-space: nowrap;
`;

const CloseButton = styled.button`
  display: flex;
  flex: none;
  align-items: center;
  justify-content: center;
  width: 28px;
  height: 28px;
  border: 0;
  background: transparent;
  color: var(--text-secondary);
  ${smoothCorners("8px")}

  &:hover,
  &:focus-visible {
    background: var(--bg-hover);
    color: var(--text-primary);
  }
`;

const Leading = styled.div`
  position: absolute;
  top: 14px;
  left: 16px;
  z-index: 1;
`;

const FloatingClose = styled(CloseButton)`
  position: absolute;
  top: 14px;
  right: 14px;
  z-index: 1;
`;

type ModalHeaderProps = { onClose(): void } & (
  | { variant?: "bar"; title: ReactNode }
  | { variant: "floating"; leading?: ReactNode }
);

/** The top of a dialog: a bar with its title, or just a close button over its content. */
export function ModalHeader(props: ModalHeaderProps) {
  if (props.variant !== "floating") return <TitleBar {...props} />;
  return (
    <>
      {props.leading && <Leading>{props.leading}</Leading>}
      <FloatingClose type="button" aria-label={t`Close`} onClick={props.onClose}>
        <XIcon size={14} />
      </FloatingClose>
    </>
  );
}

function TitleBar({ title, onClose }: { title: ReactNode; onClose(): void }) {
  const id = useId();
  const nameDialog = useContext(DialogTitleId);

  useLayoutEffect(() => {
    nameDialog(id);
    return () => nameDialog(null);
  }, [id, nameDialog]);

  return (
    <Bar>
      <Title id={id}>{title}</Title>
      <CloseButton type="button" aria-label={t`Close`} onClick={onClose}>
        <XIcon size={14} />
      </CloseButton>
    </Bar>
  );
}

/** The fields and texts under the header. */
export const ModalBody = styled.div`
  flex: 1;
  min-height: 0;
  padding: ${spacing.xl}px;
  overflow: auto;
`;
