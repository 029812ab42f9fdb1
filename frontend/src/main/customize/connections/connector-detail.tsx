/*
 * Draws the page of one connector: crumbs back to the catalogue, a head with icon, menu and
 * primary button, then what the connector can do, its accounts and some information. Everything
 * shown comes from the item, and changes go out through the connections store or the shared
 * primaryAction handler. The menu appears for installed connectors only and is told that it stands
 * on the page, so it doesn't offer to open it.
 */
import { t } from "@lingui/core/macro";
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { ConnectorItem } from "#shared/runtime/apps/connections/connector-item.ts";
import { PrimaryButton, SecondaryButton } from "../../../components/button/button.tsx";
import { PageDescription, PageTitle, SectionHeading } from "../../../components/page/page-text.ts";
import { fontSizes, spacing } from "../../../components/tokens/sizes.ts";
import { runtime } from "../../../runtime.ts";
import { PanelPage } from "../panel-page.tsx";
import { AccountRow, AddAccountRow } from "./account-row.tsx";
import { actionLabel } from "./action-label.ts";
import { primaryAction } from "./connector-action-button.tsx";
import { ConnectorIcon } from "./connector-icon.tsx";
import { ConnectorMenu } from "./connector-menu.tsx";

const Crumbs = styled.nav`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
  min-width: 0;
  color: var(--text-muted);
  font-size: ${fontSizes.body}px;

  button {
    padding: 0;
    border: 0;
    outline: none;
    background: none;
    color: inherit;

    &:hover,
    &:focus-visible {
      color: var(--text-primary);
    }
  }

  b {
    color: var(--text-primary);
    font-weight: 500;
    overflow-wrap: anywhere;
  }
`;

const Head = styled.header`
  display: flex;
  align-items: center;
  gap: 14px;
  padding: ${spacing.lg}px 0 20px;
  border-bottom: 1px solid var(--border);
`;

/**
 * Without the zero minimum a flex child won't shrink below its content, and a long name would push
 * the buttons out of the head instead of wrapping.
 */
const HeadText = styled.div`
  flex: 1;
  min-width: 0;
  overflow-wrap: anywhere;
`;

const Part = styled.section`
  display: flex;
  flex-direction: column;
  gap: ${spacing.md}px;

  ul {
    padding-left: 18px;
    color: var(--text-secondary);
    font-size: ${fontSizes.body}px;
    line-height: 1.7;
  }

  dl {
    display: flex;
    gap: ${spacing.xl}px;
    color: var(--text-secondary);
    font-size: ${fontSizes.body}px;
  }

  dd {
    color: var(--text-primary);
  }
`;

/** The page of a connector, with the accounts that are connected. */
export const ConnectorDetail = observer(function ConnectorDetail({
  item,
}: {
  item: ConnectorItem;
}) {
  // A connector that is coming soon has no accounts part, unless it has accounts to list. The
  // access labels double as React keys, so they need to differ within one connector.
  const { access, accounts, canAddAccount, description, name, publisher } = item;
  // Leaves out an empty description, and a publisher that would only repeat the name, so no stray
  // dot remains. Description D and publisher P give "D · P"; if P is also the name, just "D" is
  // left, and with no description either, the line is not drawn.
  const subtitle = [description, publisher !== name && publisher].filter(Boolean).join(" · ");
  return (
    <PanelPage
      head={
        <Crumbs>
          <button type="button" onClick={() => runtime.connections.closeDetail()}>
            {t`Integrations`}
          </button>
          <CaretRightIcon size={12} />
          <b>{name}</b>
        </Crumbs>
      }
    >
      <Head>
        <ConnectorIcon item={item} size={48} />
        <HeadText>
          <PageTitle>{name}</PageTitle>
          {subtitle && <PageDescription>{subtitle}</PageDescription>}
        </HeadText>
        {item.installed && <ConnectorMenu item={item} isOnPage />}
        <PrimaryAction item={item} />
      </Head>
      {access.length > 0 && (
        <Part>
          <SectionHeading>{t`What it can do`}</SectionHeading>
          <ul>
            {access.map((label) => (
              <li key={label}>{label}</li>
            ))}
          </ul>
        </Part>
      )}
      {(accounts.length > 0 || !item.isComingSoon) && (
        <Part>
          <SectionHeading>{t`Connected accounts`}</SectionHeading>
          <div>
            {accounts.map((account) => (
              <AccountRow key={account.id} connectorId={item.id} account={account} />
            ))}
            {canAddAccount && <AddAccountRow item={item} />}
          </div>
        </Part>
      )}
      <Part>
        <SectionHeading>{t`Information`}</SectionHeading>
        <dl>
          <dt>{t`Type`}</dt>
          <dd>{t`Connector`}</dd>
        </dl>
      </Part>
    </PanelPage>
  );
});

const PrimaryAction = observer(function PrimaryAction({
  item: { id, action },
}: {
  item: ConnectorItem;
}) {
  // The same handler serves to begin and to cancel; the store is given only the id and no hint
  // which of the two is meant.
  const run = primaryAction(id);
  if (action === "connecting") return <SecondaryButton onClick={run}>{t`Cancel`}</SecondaryButton>;
  // In these two states the button only tells how things stand, so it is disabled and has no
  // handler.
  if (action === "installed" || action === "coming_soon") {
    return <SecondaryButton disabled>{actionLabel(action)}</SecondaryButton>;
  }
  // What remains is connect, connect_another and retry_connect.
  return <PrimaryButton onClick={run}>{actionLabel(action)}</PrimaryButton>;
});
