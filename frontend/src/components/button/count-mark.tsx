/*
 * Lays a small count over the corner of an icon, with the wrapper as the positioned parent from
 * which the count's offsets are measured.
 */
import type { ReactNode } from "react";
import styled from "styled-components";

const Mark = styled.span`
  position: relative;
  display: flex;
`;

const Count = styled.span`
  position: absolute;
  top: -7px;
  left: 9px;
  min-width: 14px;
  padding: 0 3px;
  border-radius: 7px;
  background: var(--blue-strong);
  color: var(--on-media-text);
  font-size: 9px;
  font-weight: 600;
  line-height: 14px;
  text-align: center;
`;

interface CountMarkProps {
  /** Shows nothing for 0. */
  count: number | string;
  /** In place of the usual ones. */
  colors?: { background?: string; color?: string };
  /** The icon whose corner it covers. */
  children: ReactNode;
}

export function CountMark({ count, colors, children }: CountMarkProps) {
  // `Boolean` turns 0 into false, which React leaves out, while a bare 0 would be printed.
  return (
    <Mark>
      {children}
      {Boolean(count) && <Count style={colors}>{count}</Count>}
    </Mark>
  );
}
