/*
 * Explains that a connected folder can't be reached any more and offers to remove it. The button
 * only reports a remove action, so the owner of the panel has to do the removal and close the
 * panel.
 */
import { t } from "@lingui/core/macro";
import { WarningIcon } from "@phosphor-icons/react/Warning";
import styled from "styled-components";
import { OutlineButton } from "../../components/button/button.tsx";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import type { PanelContentProps } from "../panel-content.ts";

const Body = styled.div`
  display: grid;
  gap: ${spacing.md}px;
  width: 300px;
  padding: ${spacing.lg}px;
  font-size: ${fontSizes.body}px;
`;

const Heading = styled.strong`
  display: flex;
  align-items: center;
  gap: ${spacing.sm}px;
  color: var(--orange);
`;

/**
 * The paragraph's own margin is dropped because the grid's gap already sets the distance.
 */
const Text = styled.p`
  margin: 0;
  color: var(--text-muted);
`;

/** What can be done about a connected folder whose computer has left the space. */
export function RemovedDriveItem({ onAction }: PanelContentProps) {
  return (
    <Body>
      <Heading>
        <WarningIcon weight="fill" />
        {t`Computer was removed from Tovane`}
      </Heading>
      <Text>{t`This mount is no longer accessible. Remove it from your drive.`}</Text>
      <OutlineButton onClick={() => onAction({ type: "remove" })}>{t`Remove`}</OutlineButton>
    </Body>
  );
}
