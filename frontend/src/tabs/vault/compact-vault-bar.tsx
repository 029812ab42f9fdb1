import { t } from "@lingui/core/macro";
import { DotsThreeIcon } from "@phosphor-icons/react/DotsThree";
import { FolderSimpleIcon } from "@phosphor-icons/react/FolderSimple";
import { StackIcon } from "@phosphor-icons/react/Stack";
import { XIcon } from "@phosphor-icons/react/X";
import { observer } from "mobx-react-lite";
import { type KeyboardEvent, useEffect, useRef } from "react";
import styled from "styled-components";
import type { OpenVault } from "#shared/runtime/control/vault/open-vault.ts";
import { ungrouped } from "#shared/runtime/control/vault/secret-filter.ts";
import { IconButton } from "../../components/button/icon-button.tsx";
import { SlashSearchInput } from "../../components/form/slash-search-input.tsx";
import { DropdownMenuTrigger } from "../../components/menu/native-menu-triggers.tsx";
import { Select } from "../../components/select/select.tsx";
import { spacing } from "../../components/tokens/sizes.ts";
import { EnvironmentChips } from "./environment-chips.tsx";
import { AddButton } from "./list-parts.tsx";
import { SecretList } from "./secret-list.tsx";
import { menuItems, placeActions, runAction } from "./vault-actions.ts";

const Bar = styled.div`
  display: grid;
  /* Also narrower than the longest name in it. */
  grid-template-columns: minmax(0, 1fr);
  flex: none;
  gap: ${spacing.md}px;
  padding: ${spacing.lg}px;
  border-bottom: 1px solid var(--border);
`;

const Line = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;

  > :first-child {
    flex: 1;
    min-width: 0;
  }
`;

/** Stands above the secret in a narrow page. The list opens with the search, in the place of the secret. */
export const CompactVaultBar = observer(function CompactVaultBar({ page }: { page: OpenVault }) {
  const { filter, isListOpen } = page;
  const bar = useRef<HTMLDivElement>(null);
  const list = useRef<HTMLDivElement>(null);

  useEffect(() => {
    if (isListOpen) return;
    filter.setSearch("");
    // Else the list would open again as soon as the window has the keyboard back from a menu.
    const focused = document.activeElement;
    if (focused instanceof HTMLElement && bar.current?.contains(focused)) focused.blur();
  }, [filter, isListOpen]);

  const close = () => page.setListOpen(false);
  const onSearchKey = (event: KeyboardEvent) => {
    if (event.key === "Escape") close();
    if (event.key !== "ArrowDown") return;
    event.preventDefault();
    list.current?.focus();
  };
  const onListKey = ({ key }: KeyboardEvent) => {
    if (key === "Escape" || key === "Enter") close();
  };
  const actions = placeActions(page);

  return (
    <>
      <Bar ref={bar}>
        <Line>
          <PlaceSelect page={page} />
          <DropdownMenuTrigger
            align="end"
            items={menuItems(actions)}
            onSelect={(id) => runAction(actions, id)}
          >
            <IconButton $variant="plain" aria-label={t`Collection actions`}>
              <DotsThreeIcon size={16} weight="bold" />
            </IconButton>
          </DropdownMenuTrigger>
        </Line>
        <Line>
          <search onFocus={() => page.setListOpen(true)}>
            <SlashSearchInput
              value={filter.search}
              placeholder={t`Search ${{ title: filter.title }}...`}
              onChange={(text) => filter.setSearch(text)}
              onKeyDown={onSearchKey}
            />
          </search>
          {isListOpen && (
            <IconButton $variant="plain" aria-label={t`Close the list`} onClick={close}>
              <XIcon size={14} />
            </IconButton>
          )}
          <AddButton label={t`New item`} shortcut="mod+c" onClick={() => page.addSecret()} />
        </Line>
        {filter.environments.length > 0 && <EnvironmentChips page={page} />}
      </Bar>
      {isListOpen && <SecretList page={page} ref={list} onChosen={close} onKeyDown={onListKey} />}
    </>
  );
});

const PlaceSelect = observer(function PlaceSelect({ page }: { page: OpenVault }) {
  const { filter, vault } = page;
  const icon = <FolderSimpleIcon size={14} />;
  return (
    <Select
      aria-label={t`Collection`}
      placeholder={t`All`}
      value={filter.collectionId ?? ""}
      options={[
        { value: "", label: t`All`, icon: <StackIcon size={14} /> },
        { value: ungrouped, label: t`General`, icon },
        ...vault.collections.all.map(({ id, name }) => ({ value: id, label: name, icon })),
      ]}
      onChange={(id) => filter.setCollection(id || null)}
    />
  );
});
