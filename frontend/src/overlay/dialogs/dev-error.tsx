/*
 * Shows an error with its message, source position and stack, and offers to copy the details,
 * reload or dismiss. The component holds no state: a press goes out through onAction, and the
 * owner answers with new props, such as copied, which changes the label of the copy button and
 * adds a check mark. Optional parts without a value are left out, while an empty message is
 * replaced by a fixed text.
 */
import { t } from "@lingui/core/macro";
import { CheckIcon } from "@phosphor-icons/react/Check";
import { XIcon } from "@phosphor-icons/react/X";
import styled from "styled-components";
import { Button, PrimaryButton } from "../../components/button/button.tsx";
import { DialogText, useSpokenPart } from "../../components/modal/dialog-speech.tsx";
import { ModalBody } from "../../components/modal/modal-header.tsx";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import type { PanelContentProps } from "../panel-content.ts";
import { DialogButtons } from "./dialog-buttons.ts";

/**
 * An empty string in stack, source or hint hides that part just as undefined does, because each is
 * tested for truth before it is drawn.
 */
export interface DevErrorFields {
  title: string;
  message: string;
  stack?: string;
  /** The file and line. */
  source?: string;
  hint?: string;
  /**
   * False removes the reload button instead of disabling it; copying and dismissing remain.
   */
  canReload: boolean;
}

/**
 * The title may shrink and break anywhere, so a long unbroken one wraps instead of pushing the
 * dismiss button out. That button keeps its 22px through flex: none and sits at the far end
 * through its auto margin.
 */
const Header = styled.header`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
  padding: ${spacing.lg}px ${spacing.xl}px 0;

  h2 {
    min-width: 0;
    color: var(--error);
    font-size: 11px;
    font-weight: 600;
    letter-spacing: 0.04em;
    text-transform: uppercase;
    overflow-wrap: anywhere;
  }

  code {
    padding: 1px ${spacing.field}px;
    background: var(--fill-subtle);
    color: var(--text-secondary);
    font: 11px var(--font-mono);
    ${smoothCorners("var(--radius-sm)")}
  }

  button {
    display: grid;
    flex: none;
    place-items: center;
    width: 22px;
    height: 22px;
    margin-left: auto;
    border: 0;
    background: transparent;
    color: var(--text-muted);
    ${smoothCorners("var(--radius-sm)")}

    &:is(:hover, :focus-visible) {
      background: var(--fill-hover);
    }
  }
`;

/**
 * A path may have no spaces to wrap at, so it can break between any two characters.
 */
const Source = styled.p`
  margin-top: ${spacing.md}px;
  color: var(--blue);
  font: ${fontSizes.small}px / 1.5 var(--font-mono);
  word-break: break-all;
`;

/**
 * Keeps the line breaks and indentation of the stack but wraps long lines, and scrolls within
 * 320px so that a deep stack does not push the buttons far down.
 */
const Trace = styled.pre`
  max-height: 320px;
  margin-top: ${spacing.lg}px;
  overflow: auto;
  color: var(--text-muted);
  font: ${fontSizes.small}px / 1.5 var(--font-mono);
  white-space: pre-wrap;
  overflow-wrap: anywhere;
`;

interface DevErrorProps extends DevErrorFields, PanelContentProps {
  /** Right after its details were copied. */
  copied: boolean;
}

/** An error for a developer to read; in English, like its stack. */
export function DevError(props: DevErrorProps) {
  const { title, message, stack, source, hint, canReload, copied, onAction } = props;
  return (
    <>
      <Header>
        <h2 id={useSpokenPart("title")}>{title}</h2>
        {hint && <code>{hint}</code>}
        <button type="button" aria-label={t`Dismiss`} onClick={() => onAction({ type: "dismiss" })}>
          <XIcon size={12} />
        </button>
      </Header>
      <ModalBody>
        <DialogText>{message || "(no message)"}</DialogText>
        {source && <Source>{source}</Source>}
        {stack && <Trace>{stack}</Trace>}
        <DialogButtons>
          <Button left={copied && <CheckIcon />} onClick={() => onAction({ type: "copy" })}>
            {copied ? "Copied" : "Copy details"}
          </Button>
          {canReload && (
            <PrimaryButton onClick={() => onAction({ type: "reload" })}>Reload</PrimaryButton>
          )}
        </DialogButtons>
      </ModalBody>
    </>
  );
}
