/*
 * Turns the key stored in a field into a running one-time code with a countdown and a copy button.
 * An effect makes the code anew every second while the key is there, and the render chooses
 * between dots, nothing and the live code. Copying goes through `OpenSecret` by field key, not
 * through the text drawn here.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import styled from "styled-components";
import { formatSeconds } from "#shared/locale/durations.ts";
import type { OpenSecret } from "#shared/runtime/control/vault/open-secret.ts";
import { valueText } from "#shared/runtime/control/vault/secret-record.ts";
import { generateTotpCode, type TotpCode } from "#shared/runtime/control/vault/totp-code.ts";
import { PlainButton } from "../../components/button/button.tsx";
import { spacing } from "../../components/tokens/sizes.ts";

/**
 * Digits of equal width keep the line from shifting as the countdown runs.
 */
const Line = styled.div`
  display: flex;
  align-items: baseline;
  gap: ${spacing.md}px;
  color: var(--text-muted);
  font-variant-numeric: tabular-nums;

  strong {
    color: var(--text-primary);
    font-size: 20px;
    font-weight: 600;
    letter-spacing: 1px;
    user-select: text;
  }

  [data-ending] {
    color: var(--error);
  }
`;

interface TotpCodeViewProps {
  opened: OpenSecret;
  /** Of the field that holds its key. */
  fieldKey: string;
}

/** The one-time code of this moment, hidden until the values of the secret are there. Shows nothing for what is no key. */
export const TotpCodeView = observer(function TotpCodeView(props: TotpCodeViewProps) {
  const { opened, fieldKey } = props;
  // `null` means that the values are not there yet and leads to the dots. A string that makes no
  // code leads to an empty render instead.
  const secret = opened.payload && valueText(opened.payload, fieldKey);
  const [shown, setShown] = useState<TotpCode | null>(null);
  // Holds the copied code rather than a flag, so "Copied!" ends by itself: after copying 123456,
  // the label is "Copy" again once the code is 654321.
  const [copied, setCopied] = useState<string | null>(null);

  useEffect(() => {
    if (secret === null) return;
    // Making a code is asynchronous and may finish after the key has changed or the view has gone;
    // the flag drops such a late result.
    let isShown = true;
    const show = async () => {
      // A key that can't be used becomes `null` and clears the code, instead of leaving a rejected
      // promise each second.
      const next = await generateTotpCode(secret).catch(() => null);
      if (isShown) setShown(next);
    };
    void show();
    const timer = setInterval(() => void show(), 1000);
    return () => {
      isShown = false;
      clearInterval(timer);
    };
  }, [secret]);

  if (!shown && secret !== null) return null;
  // The values go again when they can't be had anew.
  const made = secret === null ? null : shown;
  // The count turns red in the last fifth: with a period of 30, below 6 seconds.
  const { code = "••••••", remaining = 0, period = 0 } = made ?? {};
  // Six digits read as "123 456"; of an odd length the second part gets the extra digit.
  const half = Math.floor(code.length / 2);
  return (
    <Line>
      <strong data-secret>{`${code.slice(0, half)} ${code.slice(half)}`}</strong>
      {made && (
        <span data-ending={remaining < period / 5 || undefined}>{formatSeconds(remaining)}</span>
      )}
      <PlainButton $size="sm" onClick={async () => setCopied(await opened.copyCode(fieldKey))}>
        {copied === code ? t`Copied!` : t`Copy`}
      </PlainButton>
    </Line>
  );
});
