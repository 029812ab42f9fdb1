import { plural, t } from "@lingui/core/macro";
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { observer } from "mobx-react-lite";
import { type ReactNode, useState } from "react";
import styled from "styled-components";
import type { OpenVault } from "#shared/runtime/control/vault/open-vault.ts";
import type { SecretCollection } from "#shared/runtime/control/vault/secret-collections-store.ts";
import { ungrouped } from "#shared/runtime/control/vault/secret-filter.ts";
import { AppIcon } from "../../components/icon/app-icon.tsx";
import { raised } from "../../components/tokens/colors.ts";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import { AddButton, Column, ColumnHeader, Footer } from "./list-parts.tsx";
import { collectionActions, newCollectionAction, useActionMenu } from "./vault-actions.ts";

const Body = styled.div`
  display: flex;
  flex: 1;
  flex-direction: column;
  gap: ${spacing.xl}px;
  min-height: 0;
  padding: ${spacing.sm}px ${spacing.md}px ${spacing.xl}px;
  overflow-y: auto;
`;

const Group = styled.div`
  display: flex;
  flex-direction: column;
  gap: 1px;
`;

const Heading = styled.div`
  display: flex;
  align-items: center;
  justify-content: space-between;
  min-height: 24px;
  padding-left: ${spacing.md}px;
  color: var(--text-muted);
  font-size: 11px;
  font-weight: 600;
`;

const Row = styled.button.attrs({ type: "button" })`
  display: flex;
  flex: none;
  align-items: center;
  gap: ${spacing.field}px;
  height: 28px;
  padding: 0 ${spacing.md}px;
  border: 1px solid transparent;
  outline: none;
  background: transparent;
  color: var(--text-secondary);
  font-size: ${fontSizes.body}px;
  text-align: start;
  ${smoothCorners("10px")}

  > span {
    ${oneLine}
  }

  &:hover {
    background: var(--bg-hover);
  }

  &[aria-current="true"] {
    background: ${raised("--bg-active")};
    color: var(--text-primary);
  }

  &:focus-visible {
    border-color: var(--border-visible);
  }

  &[data-indented] {
    padding-left: ${spacing.xl + spacing.md}px;
  }
`;

const AppName = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.field}px;
  height: 26px;
  padding: 0 ${spacing.md}px;
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;

  > span {
    ${oneLine}
  }
`;

const Hint = styled.p`
  padding: 0 ${spacing.md}px;
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;
  line-height: 1.45;
`;

export const CollectionsSidebar = observer(function CollectionsSidebar({
  page,
}: {
  page: OpenVault;
}) {
  const { collections } = page.vault;
  const { ofUser, appGroups } = collections;
  const [showsApps, setShowsApps] = useState(false);
  const openMenu = useActionMenu();
  const create = newCollectionAction(page);
  return (
    <Column>
      <ColumnHeader title={t`Vault`}>
        <AddButton label={t`New secret`} shortcut="mod+c" onClick={() => page.addSecret()} />
      </ColumnHeader>
      <Body onContextMenu={(event) => openMenu(event, [create])}>
        <Group>
          <PlaceRow page={page} id={null}>
            {t`All`}
          </PlaceRow>
          <PlaceRow page={page} id={ungrouped}>
            {t`General`}
          </PlaceRow>
        </Group>
        <Group>
          <Heading>
            {t`Collections`}
            <AddButton label={create.label} onClick={create.run} />
          </Heading>
          {ofUser.map((collection) => (
            <CollectionRow
              key={collection.id}
              page={page}
              collection={collection}
              openMenu={openMenu}
            />
          ))}
          {ofUser.length === 0 && (
            <Hint>{t`Use collections to organize your secrets by app, team, or however you like.`}</Hint>
          )}
        </Group>
        {appGroups.length > 0 && (
          <Group>
            <Row aria-expanded={showsApps} onClick={() => setShowsApps(!showsApps)}>
              {showsApps ? <CaretDownIcon size={10} /> : <CaretRightIcon size={10} />}
              <span>{t`Apps`}</span>
              {appGroups.length}
            </Row>
            {showsApps &&
              appGroups.map(({ appId, appName, iconUrl, collections }) => (
                <Group key={appId}>
                  <AppName>
                    <AppIcon {...{ appId, appName, iconUrl }} size={16} fallback="none" />
                    <span>{appName}</span>
                  </AppName>
                  {collections.map((collection) => (
                    <CollectionRow
                      key={collection.id}
                      isIndented
                      page={page}
                      collection={collection}
                      openMenu={openMenu}
                    />
                  ))}
                </Group>
              ))}
          </Group>
        )}
      </Body>
      <Footer>{plural(ofUser.length, { one: "# collection", other: "# collections" })}</Footer>
    </Column>
  );
});

interface PlaceRowProps {
  page: OpenVault;
  id: string | null;
  children: ReactNode;
}

const PlaceRow = observer(function PlaceRow({ page: { filter }, id, children }: PlaceRowProps) {
  return (
    <Row aria-current={filter.collectionId === id} onClick={() => filter.setCollection(id)}>
      <span>{children}</span>
    </Row>
  );
});

interface CollectionRowProps {
  page: OpenVault;
  collection: SecretCollection;
  openMenu: ReturnType<typeof useActionMenu>;
  isIndented?: boolean;
}

const CollectionRow = observer(function CollectionRow(props: CollectionRowProps) {
  const { page, collection, openMenu, isIndented } = props;
  const { filter } = page;
  const { id, name, slug } = collection;
  return (
    <Tooltip content={slug} side="right">
      <Row
        aria-current={filter.collectionId === id}
        data-indented={isIndented || undefined}
        onClick={() => filter.setCollection(id)}
        onContextMenu={(event) => openMenu(event, collectionActions(page, collection))}
      >
        <span>{name}</span>
      </Row>
    </Tooltip>
  );
});
