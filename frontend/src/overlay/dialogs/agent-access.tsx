/*
 * Draws a searchable list of options for one kind of access, those already added before those
 * still available, and turns a click into an add or remove action with the option's id. The opener
 * owns both lists: nothing changes here until it passes new ones, and only the search text is kept
 * as state. The kind decides the texts, the icons and whether the list is split into two titled
 * sections with a button for connecting another app.
 */
import { t } from "@lingui/core/macro";
import { CheckIcon } from "@phosphor-icons/react/Check";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { useState } from "react";
import styled from "styled-components";
import { foldLetters } from "#shared/fold-letters.ts";
import type { AccessOption } from "#shared/runtime/conversation/agents/access-options.ts";
import type { AgentAccessKind } from "#shared/runtime/conversation/agents/agent-page.ts";
import { Button, PrimaryButton } from "../../components/button/button.tsx";
import {
  CatalogEmpty,
  CatalogGridItem,
  CatalogSection,
  CatalogSectionTitle,
} from "../../components/catalog/catalog-layout.tsx";
import { IconTile } from "../../components/catalog/icon-tile.tsx";
import { SearchField } from "../../components/form/search-field.tsx";
import { AccessIcon } from "../../components/icon/access-icon.tsx";
import { DialogText } from "../../components/modal/dialog-speech.tsx";
import { ModalHeader } from "../../components/modal/modal-header.tsx";
import { spacing } from "../../components/tokens/sizes.ts";
import type { PanelContentProps } from "../panel-content.ts";
import { DialogFooter } from "./dialog-buttons.ts";

/** So many are found without a search. */
const longestWithoutSearch = 6;

/**
 * Shared by the tile and the icon drawn without one, so that names line up in a list that has
 * both.
 */
const iconSize = 40;

const Note = styled(DialogText)`
  flex: none;
  padding: ${spacing.lg}px ${spacing.xl}px 0;
`;

const SearchRow = styled.div`
  flex: none;
  padding: ${spacing.lg}px ${spacing.xl}px 0;
`;

/**
 * Scrolls by itself, so a long list doesn't push the search field or the footer out of view.
 */
const List = styled.div`
  display: flex;
  flex-direction: column;
  gap: ${spacing.xl}px;
  max-height: min(560px, 70vh);
  padding: ${spacing.lg}px ${spacing.md}px;
  overflow: auto;

  h2 {
    padding: 0 ${spacing.md}px;
  }
`;

/**
 * Moves the first button to the left only when another follows. For apps that is the connect
 * button; for other kinds the lone closing button keeps its place.
 */
const Footer = styled(DialogFooter)`
  > :first-child:not(:last-child) {
    margin-right: auto;
  }
`;

interface AgentAccessProps extends PanelContentProps {
  kind: AgentAccessKind;
  agentName: string;
  /**
   * The agent has these already, so a click on one asks for its removal.
   */
  added: readonly AccessOption[];
  /**
   * These can still be added. An option belongs in one of the two lists only, since its id is the
   * key of its item.
   */
  available: readonly AccessOption[];
}

/** What an agent may use of the space's apps, skills, computers or browsers. */
export function AgentAccess(props: AgentAccessProps) {
  const { kind, agentName, added, available, onAction } = props;
  const [search, setSearch] = useState("");
  const texts = textsOf(kind, agentName);
  // Folded the same way as the texts it is compared with, or a capital in the search could miss
  // its match.
  const query = foldLetters(search.trim());
  // A match in either text is enough, and an option without a subtitle is judged by its label.
  const isFound = ({ label, subtitle }: AccessOption) =>
    [label, subtitle].some((text) => foldLetters(text ?? "").includes(query));
  // Whether an option is on comes from the list it was in, as the option itself isn't asked. Added
  // ones stay in front, within each section of the apps too, because filtering keeps the order.
  const entries = [
    ...added.filter(isFound).map((option) => ({ option, isOn: true })),
    ...available.filter(isFound).map((option) => ({ option, isOn: false })),
  ];
  // Gives nothing for an empty group, so no title is left standing over no items. The count beside
  // a title is that of the items found, not of all there are.
  const section = (title: string | null, shown: typeof entries) =>
    shown.length > 0 && (
      <CatalogSection key={title}>
        {title && <CatalogSectionTitle count={shown.length}>{title}</CatalogSectionTitle>}
        {shown.map(({ option, isOn }) => (
          <CatalogGridItem
            key={option.id}
            icon={<OptionIcon kind={kind} option={option} />}
            name={option.label}
            description={option.subtitle ?? ""}
            label={isOn ? t`Remove ${{ name: option.label }}` : t`Add ${{ name: option.label }}`}
            action={isOn ? <CheckIcon size={16} weight="bold" /> : <PlusIcon size={16} />}
            onClick={() => onAction({ type: isOn ? "remove" : "add", id: option.id })}
          />
        ))}
      </CatalogSection>
    );

  // Counted before the search, so the field stays while a search narrows the list. With 4 added
  // and 3 available the count is 7, above 6, and the field shows even if one item is left.
  const count = added.length + available.length;
  return (
    <>
      <ModalHeader title={texts.title} onClose={() => onAction({ type: "close" })} />
      {texts.note && <Note>{texts.note}</Note>}
      {count > longestWithoutSearch && (
        <SearchRow>
          <SearchField value={search} placeholder={texts.search} onChange={setSearch} />
        </SearchRow>
      )}
      <List>
        {count === 0 && <CatalogEmpty>{texts.empty}</CatalogEmpty>}
        {kind === "apps" ? (
          <>
            {section(
              t`Connected apps`,
              entries.filter(({ option }) => option.providerKey),
            )}
            {section(
              t`Apps you built`,
              entries.filter(({ option }) => !option.providerKey),
            )}
          </>
        ) : (
          section(null, entries)
        )}
      </List>
      <Footer>
        {kind === "apps" && (
          <Button left={<PlusIcon size={14} />} onClick={() => onAction({ type: "connect-app" })}>
            {t`Connect a new app`}
          </Button>
        )}
        <PrimaryButton onClick={() => onAction({ type: "close" })}>{t`Done`}</PrimaryButton>
      </Footer>
    </>
  );
}

function OptionIcon({ kind, option }: { kind: AgentAccessKind; option: AccessOption }) {
  // An app without a provider key fills the whole 40 pixels with its own icon.
  if (kind === "apps" && !option.providerKey) {
    return <AccessIcon kind={kind} option={option} size={iconSize} />;
  }
  // The tile tells its child how large a logo may be. App logos follow that, while the icons of
  // the other kinds stay at 18.
  return (
    <IconTile size={iconSize}>
      {(logoSize) => (
        <AccessIcon kind={kind} option={option} size={kind === "apps" ? logoSize : 18} />
      )}
    </IconTile>
  );
}

interface Texts {
  title: string;
  search: string;
  empty: string;
  /** What the list doesn't decide. */
  note?: string;
}

/**
 * Called during rendering instead of being a constant, because the texts are translated at the
 * moment they are read. There is no default case, which lets the type checker point out a kind
 * that has no texts.
 */
function textsOf(kind: AgentAccessKind, agent: string): Texts {
  switch (kind) {
    case "apps":
      return {
        title: t`Apps ${agent} can use`,
        search: t`Search apps`,
        empty: t`No apps are connected in this space yet.`,
        note: t`This list changes nothing: no agent can use connected accounts, and each can change all apps of the space.`,
      };
    case "skills":
      return {
        title: t`Skills ${agent} can use`,
        search: t`Search skills`,
        empty: t`This space has no skills yet.`,
      };
    case "computers":
      return {
        title: t`Computers ${agent} can use`,
        search: t`Search computers`,
        empty: t`This space has no computers yet.`,
        note: t`The space's own computer, its first in the cloud, is always there.`,
      };
    case "browsers":
      return {
        title: t`Browsers ${agent} can use`,
        search: t`Search browsers`,
        empty: t`This space has no browsers yet.`,
        note: t`This list changes nothing: ${agent} uses the browser of whoever asks, on the computers ${agent} can use.`,
      };
  }
}
