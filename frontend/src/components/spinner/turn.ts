import { keyframes } from "styled-components";

export const turn = keyframes`
  to { transform: rotate(360deg); }
`;
