/*
 * Renders one connected account of a connector, and the row that adds another. An account's state
 * is looked up in a small table that holds the states needing the user, each with a status text
 * and a label for its button. A hit shows both; a miss shows neither. Repairs go to the attempts
 * or the removals of the shared connectors object, depending on what has failed.
 */
import { msg, t } from "@lingui/core/macro";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import styled from "styled-components";
import { translate } from "#shared/locale/i18n.ts";
import type {
  ConnectorAccount,
  ConnectorAccountState,
  ConnectorItem,
} from "#shared/runtime/apps/connections/connector-item.ts";
import { connectorsOf } from "#shared/runtime/apps/connections/connectors.ts";
import { initialOf } from "#shared/runtime/ground/icons/first-character.ts";
import { Button } from "../../../components/button/button.tsx";
import { BrowserMenuItem } from "../../../components/menu/menu-elements.tsx";
import { OptionsMenu } from "../../../components/menu/options-menu.tsx";
import { ListRowSubtitle, ListRowText, ListRowTitle } from "../../../components/page/list-row.tsx";
import { fontSizes, spacing } from "../../../components/tokens/sizes.ts";
import { runtime } from "../../../runtime.ts";
import { primaryAction } from "./connector-action-button.tsx";

const Row = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.lg}px;
  width: 100%;
  min-height: 52px;
  padding: ${spacing.md}px 0;
`;

/**
 * Rendered as a button, so it undoes the browser's button look to match the other rows. The text
 * colour takes over as the sign of focus, since the outline is removed.
 */
const AddRow = styled(Row)`
  border: 0;
  outline: none;
  background: none;
  color: var(--text-secondary);
  font-size: ${fontSizes.body}px;

  &:hover,
  &:focus-visible {
    color: var(--text-primary);
  }
`;

const Disc = styled.span`
  display: grid;
  flex: none;
  place-items: center;
  width: 32px;
  height: 32px;
  border: 1px solid var(--border);
  border-radius: 50%;
  background: var(--fill-subtle);
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;
  font-weight: 600;
`;

const Status = styled.span`
  flex: none;
  color: var(--warning);
  font-size: ${fontSizes.small}px;
`;

/**
 * A descriptor and not yet a text: msg marks it for translation and translate resolves it during
 * render. A text translated here would be fixed in the language set when the module loaded.
 */
const needsReconnecting = msg`Needs reconnecting`;

/**
 * Both fields hold descriptors, so the table can be built once and still follow the language.
 */
interface StateLook {
  status: ReturnType<typeof msg>;
  /** What its button says. */
  remedy: ReturnType<typeof msg>;
}

/** The states that need the user. */
const troubles: Partial<Record<ConnectorAccountState, StateLook>> = {
  reconnect: { status: needsReconnecting, remedy: msg`Reconnect` },
  reconnect_error: { status: needsReconnecting, remedy: msg`Try again` },
  disconnect_error: { status: msg`Disconnect failed`, remedy: msg`Try again` },
};

interface AccountRowProps {
  connectorId: string;
  account: ConnectorAccount;
}

/**
 * An account is addressed by its own id for removal, while reconnecting needs the connector's id
 * as well.
 */
export function AccountRow({ connectorId, account }: AccountRowProps) {
  const { detail, error, id, name, state } = account;
  const { attempts, removals } = connectorsOf(runtime);
  // Undefined for a state that is not in the table, which hides the status and its button
  // together.
  const trouble = troubles[state];
  // Repeats the step that failed: after disconnect_error it disconnects again, and for reconnect
  // and reconnect_error it reconnects. The button that calls it exists only in these three states,
  // so the second branch serves just the last two.
  const mend = () =>
    void (state === "disconnect_error"
      ? removals.disconnect(id)
      : attempts.reconnect(connectorId, id));
  // While disconnecting, a loading button takes the place of the menu, so a second disconnect
  // cannot be started from this row. The account's error text is shown as the title of the status.
  return (
    <Row>
      <Disc aria-hidden="true">{initialOf(name)}</Disc>
      <ListRowText>
        <ListRowTitle>{name}</ListRowTitle>
        {detail && <ListRowSubtitle>{detail}</ListRowSubtitle>}
      </ListRowText>
      {trouble && <Status title={error}>{translate(trouble.status)}</Status>}
      {trouble && <Button onClick={mend}>{translate(trouble.remedy)}</Button>}
      {state === "disconnecting" ? (
        <Button loading={t`Disconnecting…`} />
      ) : (
        <OptionsMenu label={t`Account options`}>
          <BrowserMenuItem onSelect={() => void removals.disconnect(id)}>
            {t`Disconnect`}
          </BrowserMenuItem>
        </OptionsMenu>
      )}
    </Row>
  );
}

/**
 * The connector's id goes to primaryAction during render, and what that returns serves as the
 * click handler. The label speaks of "another" account as soon as the list holds one.
 */
export function AddAccountRow({ item: { accounts, id } }: { item: ConnectorItem }) {
  return (
    <AddRow as="button" onClick={primaryAction(id)}>
      <Disc>
        <PlusIcon size={14} />
      </Disc>
      {accounts.length > 0 ? t`Connect another account` : t`Connect account`}
    </AddRow>
  );
}
