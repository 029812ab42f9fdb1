import { css } from "styled-components";

/** Cuts a text that is too long for its line. */
export const oneLine = css`
  overflow: hidden;
  text-overflow: ellipsis;
  white-space: nowrap;
`;
