import { t } from "@lingui/core/macro";
import { useEffect, useState } from "react";
import styled from "styled-components";
import { formatSeconds } from "#shared/locale/durations.ts";
import { generateTotpCode, type TotpCode } from "#shared/runtime/control/vault/totp-code.ts";
import { PlainButton } from "../../components/button/button.tsx";
import { spacing } from "../../components/tokens/sizes.ts";
import { runtime } from "../../runtime.ts";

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

/** The one-time code of this moment. Shows nothing for what is no key. */
export function TotpCodeView({ secret }: { secret: string }) {
  const [shown, setShown] = useState<TotpCode | null>(null);
  const [copied, setCopied] = useState("");

  useEffect(() => {
    let isShown = true;
    const show = async () => {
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

  if (!shown) return null;
  const { code, remaining, period } = shown;
  const half = Math.floor(code.length / 2);
  const copy = () => {
    runtime.copyToClipboard(code);
    setCopied(code);
  };
  return (
    <Line>
      <strong data-secret>{`${code.slice(0, half)} ${code.slice(half)}`}</strong>
      <span data-ending={remaining < period / 5 || undefined}>{formatSeconds(remaining)}</span>
      <PlainButton $size="sm" onClick={copy}>
        {copied === code ? t`Copied!` : t`Copy`}
      </PlainButton>
    </Line>
  );
}
