import { plural, t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import type { KeyboardEvent, MouseEvent, RefObject } from "react";
import styled from "styled-components";
import type { OpenVault } from "#shared/runtime/control/vault/open-vault.ts";
import type { SecretRecord } from "#shared/runtime/control/vault/secret-record.ts";
import { ServiceIcon } from "../../components/icon/service-icon.tsx";
import { RowList } from "../../components/list/row-list.tsx";
import { raised } from "../../components/tokens/colors.ts";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { Footer } from "./list-parts.tsx";
import { secretActions, useActionMenu } from "./vault-actions.ts";

const rowHeight = 42;

const List = styled(RowList<SecretRecord>)`
  padding: 0 ${spacing.md}px;
  outline: none;
`;

const Row = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
  height: ${rowHeight - 2}px;
  margin-bottom: 2px;
  padding: 0 ${spacing.md}px;
  border: 1px solid transparent;
  color: var(--text-secondary);
  cursor: default;
  ${smoothCorners("12px")}

  &:hover {
    background: var(--bg-hover);
  }

  &[aria-selected="true"] {
    background: ${raised("--bg-active")};
  }

  ${List}:focus-visible &[aria-selected="true"] {
    border-color: var(--border-visible);
  }
`;

const Texts = styled.div`
  min-width: 0;
  line-height: 1.3;

  > div {
    ${oneLine}
  }
`;

const Name = styled.div`
  color: var(--text-primary);
  font-size: ${fontSizes.body}px;
`;

const Subtitle = styled.div`
  color: var(--text-muted);
  font-size: 11px;
`;

const NoMatches = styled.div`
  flex: 1;
  padding: ${spacing.xl}px;
  outline: none;
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;
  text-align: center;
`;

interface SecretListProps {
  page: OpenVault;
  onChosen?(): void;
  onKeyDown?(event: KeyboardEvent): void;
  ref?: RefObject<HTMLDivElement | null>;
}

/** The secrets that the filter and the search leave, and how many the filter alone does. */
export const SecretList = observer(function SecretList(props: SecretListProps) {
  const { page, onChosen, onKeyDown, ref } = props;
  const { filter, selectedId } = page;
  const { filtered, found } = filter;
  const openMenu = useActionMenu();

  /** The key for the menu means the selected row. */
  const onContextMenu = (event: MouseEvent) => {
    const row = event.target instanceof Element && event.target.closest("[role=option]");
    const id = row ? row.id : selectedId;
    const secret = found.find((secret) => secret.id === id);
    if (secret) openMenu(event, secretActions(page, secret));
  };

  return (
    <>
      {found.length === 0 && filtered.length > 0 ? (
        <NoMatches ref={ref} tabIndex={-1} onKeyDown={onKeyDown}>
          {t`No matches`}
        </NoMatches>
      ) : (
        <List
          ref={ref}
          role="listbox"
          aria-label={t`Secrets`}
          aria-activedescendant={selectedId ?? undefined}
          tabIndex={0}
          rows={found}
          rowHeight={rowHeight}
          keyOf={({ id }) => id}
          currentKey={selectedId}
          onKeyDown={onKeyDown}
          onContextMenu={onContextMenu}
        >
          {(secret) => (
            <SecretRow
              key={secret.id}
              page={page}
              secret={secret}
              isSelected={secret.id === selectedId}
              onChosen={onChosen}
            />
          )}
        </List>
      )}
      <Footer>{plural(filtered.length, { one: "# secret", other: "# secrets" })}</Footer>
    </>
  );
});

interface SecretRowProps {
  page: OpenVault;
  secret: SecretRecord;
  isSelected: boolean;
  onChosen?(): void;
}

const SecretRow = observer(function SecretRow(props: SecretRowProps) {
  const { page, secret, isSelected, onChosen } = props;
  const subtitle = page.filter.subtitleOf(secret);
  const choose = () => {
    page.select(secret.id);
    onChosen?.();
  };
  return (
    <Row
      role="option"
      id={secret.id}
      aria-selected={isSelected}
      title={page.filter.tooltipOf(secret)}
      onClick={choose}
    >
      <ServiceIcon type={secret.kind} service={secret.service} size={20} />
      <Texts>
        <Name>{secret.name}</Name>
        {subtitle && <Subtitle>{subtitle}</Subtitle>}
      </Texts>
    </Row>
  );
});
