import { t } from "@lingui/core/macro";
import styled from "styled-components";
import { InfoCallout } from "../../components/page/info.tsx";
import { spacing } from "../../components/tokens/sizes.ts";

export const Page = styled.div`
  display: flex;
  flex-direction: column;
  gap: ${spacing.xl}px;
  padding: 56px max(${spacing.xl}px, 50% - 320px);
  overflow: auto;
`;

/** Names the section that was asked for. */
export function SectionNote({ section }: { section: string }) {
  return <InfoCallout>{t`The section "${section}" is not there yet.`}</InfoCallout>;
}
