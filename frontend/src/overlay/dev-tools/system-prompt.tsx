import { t } from "@lingui/core/macro";
import { useEffect, useMemo, useState } from "react";
import styled from "styled-components";
import { Button, PrimaryButton } from "../../components/button/button.tsx";
import { ModalHeader } from "../../components/modal/modal-header.tsx";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { MarkdownPiece } from "../../transcript/index.ts";
import { MarkdownModalBody } from "../dialogs/markdown-modal-body.ts";
import type { PanelContentProps } from "../panel-content.ts";
import { fenceTagBlocks } from "./fence-tag-blocks.ts";

const copiedMs = 1200;
/** As much as a window shows. A prompt may be forty times as long, and would take a second in one piece. */
const charactersPerStep = 5000;
/** Leaves time for a frame in between. */
const stepMs = 30;

const Toolbar = styled.div`
  display: flex;
  flex: none;
  flex-wrap: wrap;
  align-items: center;
  gap: ${spacing.md}px;
  padding: ${spacing.md}px ${spacing.xl}px;
  border-bottom: 1px solid var(--border);

  > small {
    color: var(--text-muted);
    font: ${fontSizes.small}px var(--font-mono);
  }

  > small + button {
    margin-left: auto;
  }
`;

const Prompt = styled(MarkdownModalBody)`
  max-height: calc(100vh - 180px);
`;

/** What the agent of a thread is told before its first message. */
export function SystemPrompt({ value, onAction }: PanelContentProps & { value: string }) {
  const [isCopied, setCopied] = useState(false);
  const close = () => onAction({ type: "close" });
  const lines = value.split("\n").length;
  const characters = value.length.toLocaleString(document.documentElement.lang);

  useEffect(() => {
    if (!isCopied) return;
    const timer = setTimeout(() => setCopied(false), copiedMs);
    return () => clearTimeout(timer);
  }, [isCopied]);

  const copy = () =>
    navigator.clipboard.writeText(value).then(
      () => setCopied(true),
      () => {},
    );

  return (
    <>
      <ModalHeader title={t`System prompt`} onClose={close} />
      <Toolbar>
        <small>{t`${lines} lines`}</small>
        <small>{t`${characters} chars`}</small>
        <Button $size="sm" onClick={() => void copy()}>
          {isCopied ? t`Copied` : t`Copy`}
        </Button>
        <PrimaryButton $size="sm" onClick={close}>{t`Close`}</PrimaryButton>
      </Toolbar>
      <Prompt data-selectable="true">
        <LongPrompt prompt={value} />
      </Prompt>
    </>
  );
}

/** Shows the beginning at once, and the rest as a reply that comes very fast. */
function LongPrompt({ prompt }: { prompt: string }) {
  const [length, setLength] = useState(charactersPerStep);
  const text = useMemo(() => fenceTagBlocks(prompt, length), [prompt, length]);
  const isWhole = length >= text.length;

  useEffect(() => {
    if (isWhole) return;
    const timer = setTimeout(() => setLength(length + charactersPerStep), stepMs);
    return () => clearTimeout(timer);
  }, [isWhole, length]);

  return <MarkdownPiece text={text.slice(0, length)} isStreaming={!isWhole} />;
}
