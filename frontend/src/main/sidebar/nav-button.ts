import styled from "styled-components";
import { smoothCorners } from "../../components/tokens/corners.ts";

/** One of the equally wide buttons at the sidebar's foot. */
export const NavButton = styled.button.attrs({ type: "button" })`
  display: grid;
  flex: 1;
  place-items: center;
  height: 44px;
  border: 0;
  background: transparent;
  color: var(--text-muted);
  transition: background-color 150ms, color 150ms;
  ${smoothCorners("var(--radius-xl)")}

  &:is(:hover, :focus-visible, [aria-expanded="true"]) {
    background: var(--bg-hover);
    color: var(--text-primary);
  }

  &[aria-current="page"] {
    color: var(--text-primary);
  }
`;
