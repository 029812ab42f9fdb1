import { t } from "@lingui/core/macro";
import styled from "styled-components";
import { PrimaryButton } from "../../components/button/button.tsx";
import { ModalBody, ModalHeader } from "../../components/modal/modal-header.tsx";
import { spacing } from "../../components/tokens/sizes.ts";
import { MarkdownPiece, markdownBaseStyle } from "../../transcript/index.ts";
import type { PanelContentProps } from "../panel-content.ts";
import { DialogFooter } from "./dialog-buttons.ts";

const Notes = styled(ModalBody)`
  ${markdownBaseStyle}
  max-height: 60vh;
  font-size: 14px;
  line-height: 1.5;

  h1,
  h2,
  h3 {
    margin: ${spacing.xl}px 0 ${spacing.md}px;
    font-size: 14px;
    font-weight: 600;

    &:first-child {
      margin-top: 0;
    }
  }

  h1 {
    font-size: 18px;
    font-weight: 700;
  }

  h2 {
    font-size: 15px;
  }

  p,
  ul,
  ol {
    margin: ${spacing.md}px 0;
  }

  ul,
  ol {
    padding-left: 20px;
  }

  :not(pre) > code {
    padding: 1px 4px;
    border-radius: 4px;
    background: var(--fill-subtle);
    font-family: var(--font-mono);
    font-size: 12px;
  }

  pre {
    white-space: pre;
  }

  blockquote {
    padding-left: ${spacing.lg}px;
    border-left: 3px solid var(--border-strong);
    color: var(--text-secondary);
  }

  hr {
    margin: ${spacing.xl}px 0;
    border: 0;
    border-top: 1px solid var(--border);
  }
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
