import { css } from "styled-components";

/** A page is not selectable as a whole; its content is. */
export const selectableTextStyle = css`
  user-select: text;
  cursor: text;
`;
