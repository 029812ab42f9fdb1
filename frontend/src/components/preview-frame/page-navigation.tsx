import { t } from "@lingui/core/macro";
import { CaretLeftIcon } from "@phosphor-icons/react/CaretLeft";
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import type { SyntheticEvent } from "react";
import styled from "styled-components";
import { IconButton } from "../button/icon-button.tsx";
import { fadeIn } from "../tokens/fade-in.ts";
import { fontSizes, spacing } from "../tokens/sizes.ts";
import { glassSurface } from "../tokens/surfaces.ts";

const PREVIEW_NAV_OFFSET = 22;

const Pill = styled.div`
  position: absolute;
  bottom: ${PREVIEW_NAV_OFFSET}px;
  left: 50%;
  z-index: 1;
  display: flex;
  align-items: center;
  gap: ${spacing.sm}px;
  padding: ${spacing.sm}px;
  border-radius: 999px;
  color: var(--text-primary);
  font-size: ${fontSizes.small}px;
  font-variant-numeric: tabular-nums;
  white-space: nowrap;
  transform: translateX(-50%);
  ${glassSurface}
  animation: ${fadeIn} 0.16s 0.22s backwards;
`;

interface PageNavigationProps {
  pageIndex: number;
  pageCount: number;
  onGoTo(pageIndex: number): void;
}

export function PageNavigation({ pageIndex, pageCount, onGoTo }: PageNavigationProps) {
  const stop = (event: SyntheticEvent) => event.stopPropagation();
  return (
    <Pill data-preview-chrome="" onDoubleClick={stop} onMouseDown={stop}>
      <IconButton
        $variant="plain"
        $size="sm"
        aria-label={t`Previous page`}
        disabled={pageIndex === 0}
        onClick={() => onGoTo(pageIndex - 1)}
      >
        <CaretLeftIcon size={14} weight="bold" />
      </IconButton>
      <span>
        {pageIndex + 1} / {pageCount}
      </span>
      <IconButton
        $variant="plain"
        $size="sm"
        aria-label={t`Next page`}
        disabled={pageIndex === pageCount - 1}
        onClick={() => onGoTo(pageIndex + 1)}
      >
        <CaretRightIcon size={14} weight="bold" />
      </IconButton>
    </Pill>
  );
}
