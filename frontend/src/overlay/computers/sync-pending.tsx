import { t } from "@lingui/core/macro";
import { Fragment } from "react";
import styled from "styled-components";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";

export interface PendingKind {
  label: string;
  count: number;
}

const Body = styled.div`
  width: 220px;
  padding: ${spacing.lg}px;
  font-size: ${fontSizes.body}px;
`;

const Title = styled.h2`
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;
  font-weight: 500;
`;

const List = styled.dl`
  display: grid;
  grid-template-columns: minmax(0, 1fr) auto;
  gap: ${spacing.sm}px ${spacing.xl}px;
  margin: ${spacing.md}px 0 0;

  dt {
    ${oneLine}
  }

  dd {
    margin: 0;
    color: var(--text-muted);
    font-variant-numeric: tabular-nums;
    text-align: right;
  }
`;

/** What waits to be sent to the service, by its kind. */
export function SyncPending({ items }: { items: readonly PendingKind[] }) {
  return (
    <Body>
      <Title>{t`Waiting to be synced`}</Title>
      <List>
        {items.map(({ label, count }) => (
          <Fragment key={label}>
            <dt>{label}</dt>
            <dd>{count}</dd>
          </Fragment>
        ))}
      </List>
    </Body>
  );
}
