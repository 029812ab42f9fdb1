import { t } from "@lingui/core/macro";
import { CheckIcon } from "@phosphor-icons/react/Check";
import { CopyIcon } from "@phosphor-icons/react/Copy";
import { useEffect, useState } from "react";
import styled from "styled-components";
import { runtime } from "../../runtime.ts";
import { IconButton } from "../button/icon-button.tsx";
import { filledFieldStyle } from "../field/field-style.ts";
import { type ControlSize, controlSizeStyle, spacing } from "../tokens/sizes.ts";
import { Tooltip } from "../tooltip/tooltip.tsx";

const checkMarkMs = 1500;

const Field = styled.div<{ $size: ControlSize }>`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
  min-width: 0;
  color: var(--text-primary);
  ${filledFieldStyle}
  ${({ $size }) => controlSizeStyle($size)}
  padding-right: ${spacing.sm}px;
`;

const Text = styled.span`
  flex: 1;
  overflow: auto hidden;
  white-space: pre;
  scrollbar-width: none;
  user-select: text;

  &[data-monospace] {
    font-family: var(--font-mono);
    font-size: 12px;
  }
`;

interface CopyableValueProps {
  text: string;
  /** What the button copies; without it there is none. */
  copy?: string;
  monospace?: boolean;
  size?: ControlSize;
}

/** One line that can be read and copied. */
export function CopyableValue({ text, copy, monospace = false, size = "md" }: CopyableValueProps) {
  const [isCopied, setCopied] = useState(false);
  useEffect(() => {
    if (!isCopied) return;
    const timer = setTimeout(() => setCopied(false), checkMarkMs);
    return () => clearTimeout(timer);
  }, [isCopied]);

  return (
    <Field $size={size}>
      <Text data-monospace={monospace || undefined}>{text}</Text>
      {copy && (
        <Tooltip content={t`Copy`}>
          <IconButton
            $variant="plain"
            $size="sm"
            aria-label={t`Copy`}
            onClick={async () => setCopied(await runtime.copyToClipboard(copy))}
          >
            {isCopied ? <CheckIcon size={13} /> : <CopyIcon size={13} />}
          </IconButton>
        </Tooltip>
      )}
    </Field>
  );
}
