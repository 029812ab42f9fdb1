import styled, { css } from "styled-components";
import { textShimmerStyle } from "../../components/spinner/shimmer.ts";
import { oneLine } from "../../components/tokens/one-line.ts";

export const activityLinePx = 26;

/** What lies behind the transcript, which its fades run into. */
export const threadBackground = "var(--thread-bg, var(--bg-main))";

export const ActivityBox = styled.div<{ $isGroup: boolean }>`
  --activity-body-pad: ${({ $isGroup }) =>
    $isGroup ? "var(--tool-group-gap, 16px)" : "var(--tool-child-gap, 8px)"};
  width: 100%;
  max-width: 640px;
  font-size: 15px;
  line-height: ${activityLinePx}px;
`;

export const IconSlot = styled.span`
  display: flex;
  flex: none;
  align-items: center;
  width: 18px;
  height: 1lh;
  margin-right: 7px;
  color: var(--text-muted);

  & > * {
    width: 18px;
    height: 18px;
  }
`;

export const Title = styled.span<{ $isCut: boolean }>`
  min-width: 0;
  color: var(--text-secondary);
  font-weight: 400;
  overflow-wrap: anywhere;
  ${({ $isCut }) => $isCut && oneLine}
`;

export const Subtitle = styled.span`
  color: var(--text-muted);
`;

export const Mark = styled.span`
  flex: none;
  margin-left: 0.4em;
  color: var(--error);
`;

export const ShimmerTitle = styled.span`
  min-width: 0;
  white-space: pre-wrap;
  overflow-wrap: anywhere;
  ${textShimmerStyle({ baseColor: "var(--text-secondary)" })}
`;

export const Chevron = styled.span`
  display: flex;
  flex: none;
  align-items: center;
  height: 1lh;
  margin-left: var(--tool-chevron-gap, 8px);
  color: var(--text-muted);
  opacity: 0;
  transition: opacity 0.1s, rotate 0.15s;
`;

const interactive = css`
  pointer-events: auto;

  #root && {
    cursor: pointer;
  }

  &[aria-expanded="true"] ${Chevron} {
    opacity: 1;
    rotate: 90deg;
  }

  &:is(:hover, :focus-visible) {
    ${Title}, ${ShimmerTitle} {
      color: var(--text-primary);
    }

    ${Subtitle} {
      color: var(--text-secondary);
    }

    ${Chevron}, ${IconSlot} {
      opacity: 1;
      filter: brightness(var(--tool-hover-brightness, 1.3));
    }
  }
`;

const sticky = css`
  position: sticky;
  top: var(--activity-block-sticky-top, 0);
  z-index: 1;
  background: ${threadBackground};

  &::after {
    content: "";
    position: absolute;
    inset: 100% 0 auto;
    height: var(--activity-body-pad);
    background: linear-gradient(${threadBackground}, transparent);
    pointer-events: none;
  }
`;

export const TitleLine = styled.div<{ $isInteractive: boolean; $isSticky: boolean }>`
  display: flex;
  align-items: flex-start;
  pointer-events: none;
  user-select: none;
  ${({ $isInteractive }) => $isInteractive && interactive}
  ${({ $isSticky }) => $isSticky && sticky}
`;
