/*
 * Draws a bare icon button whose box and icon both scale from `$size`: the icon is 1em of a font
 * size derived from it. A passed `style` is laid over these measures one property at a time.
 */
import type { ComponentProps } from "react";
import styled from "styled-components";
import { smoothCorners } from "../tokens/corners.ts";

const Element = styled.button`
  display: inline-flex;
  flex: none;
  align-items: center;
  justify-content: center;
  border: 0;
  outline: none;
  background: transparent;
  color: var(--text-secondary);
  transition: background-color 150ms, color 150ms;
  -webkit-app-region: no-drag;
  ${smoothCorners("8px")}

  svg {
    width: 1em;
    height: 1em;
  }

  &:hover:not(:disabled) {
    background: var(--bg-hover);
    color: var(--text-primary);
  }

  &:focus-visible {
    outline: 1px solid var(--accent);
    outline-offset: -1px;
  }
`;

interface ChromeIconButtonProps extends ComponentProps<"button"> {
  $size?: number;
}

/** The square icon buttons of title and tab bars. */
export function ChromeIconButton({ $size = 30, style, ...rest }: ChromeIconButtonProps) {
  // At the default 30 this is 450 / 28, about 16.07, so 16px.
  const fontSize = Math.round(($size * 15) / 28);
  return (
    <Element type="button" style={{ width: $size, height: $size, fontSize, ...style }} {...rest} />
  );
}
