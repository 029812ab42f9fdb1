/*
 * Draws the column in which the user narrows down the secrets and picks one. Title, search text,
 * kind and collection come from the page's filter; the controls write to it and redraw from it, so
 * no copy is kept here. The one thing held locally is a ref to the list, through which the
 * keyboard passes from the search field to the list.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { type KeyboardEvent, useRef } from "react";
import styled from "styled-components";
import type { OpenVault } from "#shared/runtime/control/vault/open-vault.ts";
import { SlashSearchInput } from "../../components/form/slash-search-input.tsx";
import { spacing } from "../../components/tokens/sizes.ts";
import { EnvironmentChips } from "./environment-chips.tsx";
import { AddButton, Chip, Chips, Column, ColumnHeader } from "./list-parts.tsx";
import { SecretList } from "./secret-list.tsx";

const Filters = styled.div`
  display: grid;
  flex: none;
  gap: ${spacing.md}px;
  padding: 0 ${spacing.lg}px ${spacing.md}px;
`;

export const SecretsSidebar = observer(function SecretsSidebar({ page }: { page: OpenVault }) {
  const { filter } = page;
  const list = useRef<HTMLDivElement>(null);
  // Built during render so that `t` yields labels in the current language; `as const` keeps each
  // kind a literal type for `setKind`. Pressing the chip that is already on clears the kind: with
  // "login" set, Logins sets `null`, the same as All.
  const kinds = [
    { kind: "login", label: t`Logins` },
    { kind: "api_key", label: t`API keys` },
  ] as const;
  // Escape and the down arrow both leave the search for the list, and the typed text stays. Other
  // keys go through untouched. The default is prevented so that the input does not also act on the
  // key.
  const onSearchKey = (event: KeyboardEvent<HTMLInputElement>) => {
    if (event.key !== "Escape" && event.key !== "ArrowDown") return;
    event.preventDefault();
    event.currentTarget.blur();
    list.current?.focus();
  };
  return (
    <Column>
      <ColumnHeader title={filter.title}>
        <AddButton label={t`New item`} shortcut="mod+c" onClick={() => page.addSecret()} />
      </ColumnHeader>
      <Filters>
        <SlashSearchInput
          value={filter.search}
          placeholder={t`Search ${{ title: filter.title }}...`}
          onChange={(text) => filter.setSearch(text)}
          onKeyDown={onSearchKey}
        />
        <Chips>
          <Chip aria-pressed={!filter.kind} onClick={() => filter.setKind(null)}>
            {t`All`}
          </Chip>
          {kinds.map(({ kind, label }) => (
            <Chip
              key={kind}
              aria-pressed={filter.kind === kind}
              onClick={() => filter.setKind(filter.kind === kind ? null : kind)}
            >
              {label}
            </Chip>
          ))}
        </Chips>
        {filter.collection && <EnvironmentChips page={page} canAdd />}
      </Filters>
      <SecretList page={page} ref={list} />
    </Column>
  );
});
