/*
 * Frames a code block and lays a copy button over its corner. The props go on to the view
 * unchanged, while the button copies the `code` prop itself, whatever the view draws from it.
 */
import { t } from "@lingui/core/macro";
import { CheckIcon } from "@phosphor-icons/react/Check";
import { CopyIcon } from "@phosphor-icons/react/Copy";
import styled from "styled-components";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { useCopyFeedback } from "../copy-feedback.ts";
import { CodeBlockView, type CodeBlockViewProps } from "./code-block-view.tsx";

const Block = styled.div`
  position: relative;
  margin: 16px 0;
  padding: 12px;
  overflow-x: auto;
  border: 1px solid var(--border);
  background: var(--code-bg);
  color: var(--code-fg);
  ${smoothCorners("12px")}
`;

/**
 * Hidden by opacity alone, so it can still be reached by keyboard and appears on focus. `Block`
 * has to be defined above, since its class is put into this selector when the module loads.
 */
const CopyButton = styled.button`
  position: absolute;
  top: 2px;
  right: 2px;
  display: grid;
  place-items: center;
  width: 28px;
  height: 28px;
  border: none;
  background: var(--code-bg);
  color: var(--text-muted);
  opacity: 0;
  transition: opacity 0.15s;
  ${smoothCorners("10px")}

  ${Block}:hover > &,
  &:focus-visible {
    opacity: 1;
  }

  &:hover {
    color: var(--text-primary);
  }
`;

/** Code in a message. */
export function CodeBlock(props: CodeBlockViewProps) {
  const { copied, copy } = useCopyFeedback(2000);
  return (
    <Block>
      <CodeBlockView {...props} />
      <CopyButton
        type="button"
        aria-label={copied ? t`Copied` : t`Copy code`}
        onClick={() => copy(props.code)}
      >
        {copied ? <CheckIcon size={14} weight="bold" /> : <CopyIcon size={14} />}
      </CopyButton>
    </Block>
  );
}
