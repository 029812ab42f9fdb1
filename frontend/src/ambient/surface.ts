import styled, { css } from "styled-components";

/**
 * The look of whatever stands on the window's empty ground. The window is cut along it, so it has neither a shadow nor
 * a corner of another shape than the shell knows.
 */
export const surface = css`
  border: 1px solid var(--border-visible);
  background: var(--bg-elevated);
  color: var(--text-primary);
`;

/** A control that stands out, whatever lies beneath the window. */
export const SolidButton = styled.button.attrs(({ type = "button" }) => ({ type }))`
  display: grid;
  flex: none;
  place-items: center;
  width: 32px;
  height: 32px;
  border: 0;
  border-radius: 10px;
  background: var(--text-primary);
  color: var(--bg-main);
  pointer-events: auto;

  &:is(:hover, :focus-visible) {
    background: color-mix(in srgb, var(--text-primary) 85%, var(--bg-main));
  }

  &:focus-visible {
    outline: 2px solid var(--blue);
    outline-offset: 1px;
  }
`;
