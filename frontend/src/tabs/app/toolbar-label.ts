import styled from "styled-components";
import { spacing } from "../../components/tokens/sizes.ts";

/** Its icon says the same where the toolbar is narrow. That of the next step stays for longest. */
export const ButtonLabel = styled.span<{ $isNextStep?: boolean }>`
  @container (max-width: ${({ $isNextStep }) => ($isNextStep ? 440 : 816)}px) {
    width: 0;
    margin-left: -${spacing.field}px;
    overflow: hidden;
  }
`;
