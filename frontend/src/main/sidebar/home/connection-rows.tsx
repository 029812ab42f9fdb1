/*
 * Lists the installed connectors, or invites the user to connect apps if there are none. A click
 * on a row opens the detail of that connector, while the invitation opens the connections part of
 * the customize view. Each row is an observer of its own, so a changed account state can redraw
 * that row alone.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import { catalogOf } from "#shared/runtime/apps/catalog/app-catalog.ts";
import type { ConnectorItem } from "#shared/runtime/apps/connections/connector-item.ts";
import { connectorsOf } from "#shared/runtime/apps/connections/connectors.ts";
import { PlugIcon } from "../../../components/icon/plug-icon.tsx";
import { smoothCorners } from "../../../components/tokens/corners.ts";
import { fontSizes } from "../../../components/tokens/sizes.ts";
import { runtime } from "../../../runtime.ts";
import { ConnectorIcon } from "../../customize/connections/connector-icon.tsx";
import { RowButton, RowTitle, WordsRow } from "../two-line-row.ts";
import { Leading } from "./agent-row.tsx";

const LowButton = styled(RowButton)`
  height: 36px;
  ${smoothCorners("var(--radius-xl)")}
`;

/**
 * A minimum in place of the fixed 36px above, so that this row can grow with its words.
 */
const ConnectButton = styled(WordsRow)`
  min-height: 36px;
  ${smoothCorners("var(--radius-xl)")}
`;

const Reconnect = styled.span`
  margin-left: auto;
  color: var(--error);
  font-size: ${fontSizes.small}px;
`;

/** The connectors of which the space has an account. */
export const ConnectionRows = observer(function ConnectionRows() {
  const { installedItems } = connectorsOf(runtime);
  if (installedItems.length > 0) {
    return installedItems.map((item) => <ConnectionRow key={item.id} item={item} />);
  }
  // An empty list proves nothing before the catalogue has been read. Until then nothing is drawn,
  // or the invitation could flash up ahead of the connectors.
  if (!catalogOf(runtime).isRead) return null;
  return (
    <ConnectButton onClick={() => runtime.customize.open("connections")}>
      <Leading>
        <PlugIcon size={18} />
      </Leading>
      <RowTitle>{t`Connect your apps`}</RowTitle>
    </ConnectButton>
  );
});

const ConnectionRow = observer(function ConnectionRow({ item }: { item: ConnectorItem }) {
  // One account whose state starts with "reconnect" is enough to mark the whole connector, and an
  // item without accounts is not marked.
  const needsReconnect = item.accounts.some(({ state }) => state.startsWith("reconnect"));
  return (
    <LowButton onClick={() => runtime.connections.openDetail(item.id)}>
      <Leading aria-hidden="true">
        <ConnectorIcon item={item} size={20} />
      </Leading>
      <RowTitle>{item.name}</RowTitle>
      {needsReconnect && <Reconnect>{t`Reconnect`}</Reconnect>}
    </LowButton>
  );
});
