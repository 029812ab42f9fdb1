import styled from "styled-components";
import { fontSizes } from "../../../components/tokens/sizes.ts";

/** Why the last install or uninstall has failed. */
export const AppError = styled.p`
  color: var(--error);
  font-size: ${fontSizes.body}px;
`;
