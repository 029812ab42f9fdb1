import { t } from "@lingui/core/macro";
import type { ReactNode } from "react";
import styled, { keyframes } from "styled-components";
import { OutlineButton, PrimaryButton } from "../button/button.tsx";
import { LoadingDots } from "../form/loading-dots.tsx";
import { Spinner } from "../spinner/spinner.tsx";
import { raised } from "../tokens/colors.ts";
import { smoothCorners } from "../tokens/corners.ts";
import { spacing } from "../tokens/sizes.ts";

const rise = keyframes`
  from { opacity: 0; transform: translateY(6px); }
`;

const Card = styled.div`
  display: flex;
  flex-direction: column;
  align-items: center;
  gap: ${spacing.xl}px;
  width: 400px;
  max-width: calc(100vw - 32px);
  padding: 28px 24px 24px;
  border: 1px solid var(--border-strong);
  background: ${raised("--tovane-modal-surface-bg")};
  backdrop-filter: blur(28px) saturate(145%);
  animation: ${rise} 0.35s ease-out;
  ${smoothCorners("var(--radius-lg)")}
`;

/** Holds the card in the middle of a tab, whose pane may be narrower than the card. */
export const GateOverlay = styled.div`
  position: absolute;
  inset: 0;
  display: grid;
  grid-template-columns: minmax(0, 1fr);
  place-items: center;
  padding: 0 ${spacing.lg}px;

  && > * {
    max-width: 100%;
  }
`;

const Title = styled.h2`
  font-size: 15px;
  font-weight: 500;
`;

const Message = styled.p`
  width: 100%;
  max-height: 40vh;
  padding: 10px ${spacing.lg}px;
  overflow: auto;
  border-radius: 8px;
  background: var(--fill-subtle);
  color: var(--text-secondary);
  font-size: 12.5px;
  line-height: 1.5;
  text-align: center;
  overflow-wrap: anywhere;
`;

const Actions = styled.div`
  display: flex;
  flex-wrap: wrap;
  justify-content: center;
  gap: ${spacing.md}px;
`;

/** Its rows keep their heights, so that a title that comes or goes moves nothing. */
const Progress = styled.div`
  display: grid;
  grid-template-rows: 18px 16px;
  justify-items: center;
  gap: ${spacing.lg}px;
`;

const ProgressTitle = styled.div`
  display: flex;
  white-space: nowrap;
  transition: opacity 0.32s;
`;

/** For what a caller offers beside "Retry". */
export const GateSecondaryButton = OutlineButton;

interface GateStatusCardProps {
  /** What is being done; not shown with an error. */
  title?: string | null;
  error?: string | null;
  onRetry?(): void;
  actions?: ReactNode;
}

/** Says that something is being prepared, or why that failed. */
export function GateStatusCard({ title, error, onRetry, actions }: GateStatusCardProps) {
  if (!error) return <ProgressLine title={title} />;
  return (
    <Card role="alert" data-allow-shell-tab-focus="true">
      <ErrorGlyph />
      <Title>{t`Something went wrong`}</Title>
      <Message data-selectable>{error}</Message>
      {(onRetry || actions) && (
        <Actions>
          {onRetry && <PrimaryButton onClick={() => onRetry()}>{t`Retry`}</PrimaryButton>}
          {actions}
        </Actions>
      )}
    </Card>
  );
}

function ProgressLine({ title }: Pick<GateStatusCardProps, "title">) {
  return (
    <Progress role="status">
      <Spinner size={18} />
      <ProgressTitle style={{ opacity: title ? 1 : 0 }}>
        {/* The line brings its own dots. */}
        <LoadingDots color="var(--text-secondary)">
          {title?.replace(/[.…\s]+$/, "") || "\u00a0"}
        </LoadingDots>
      </ProgressTitle>
    </Progress>
  );
}

function ErrorGlyph() {
  return (
    <svg width={40} height={40} fill="none" stroke="var(--error)" strokeWidth={1.5} aria-hidden>
      <circle cx={20} cy={20} r={19} opacity={0.25} />
      <circle cx={20} cy={20} r={13} opacity={0.5} />
      <path d="M20 14.5v6.5M20 25.5v.01" strokeWidth={2.2} strokeLinecap="round" />
    </svg>
  );
}
