/*
 * Lists the API keys of the open space and lets the user filter, copy, switch on or off, delete
 * and create them. Keys, search text, the name being typed and the progress of requests live in
 * one store, which the section and its rows each fetch from the runtime. The section itself keeps
 * just the key whose deletion awaits an answer. Creating swaps the plus button for a form row at
 * the end of the card, and the keyboard focus is handed back when that row goes.
 */
import { t } from "@lingui/core/macro";
import { CheckIcon } from "@phosphor-icons/react/Check";
import { CopyIcon } from "@phosphor-icons/react/Copy";
import { KeyIcon } from "@phosphor-icons/react/Key";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { observer } from "mobx-react-lite";
import { type FormEvent, type RefObject, useEffect, useRef, useState } from "react";
import styled from "styled-components";
import {
  type ApiKey,
  apiKeyStatus,
  apiKeysOf,
  pageSize,
} from "#shared/runtime/control/api-keys/api-keys-store.ts";
import { isFocusNowhere } from "#shared/runtime/ground/page/focus.ts";
import { maxNameLength } from "#shared/types/typed-name.ts";
import { Button, PrimaryButton } from "../../../components/button/button.tsx";
import { IconButton } from "../../../components/button/icon-button.tsx";
import { TextInput } from "../../../components/field/text-input.ts";
import { FieldError } from "../../../components/form/field-parts.tsx";
import { SearchField } from "../../../components/form/search-field.tsx";
import { ShowMoreButton } from "../../../components/form/show-more-list.tsx";
import { BrowserMenuItem } from "../../../components/menu/menu-elements.tsx";
import { nowByTheMinute } from "../../../components/minute-clock.ts";
import { ConfirmPrompt } from "../../../components/overlay/confirm-prompt.tsx";
import { Card } from "../../../components/page/card.ts";
import { InfoCallout } from "../../../components/page/info.tsx";
import { ListRowSubtitle, ListRowText, ListRowTitle } from "../../../components/page/list-row.tsx";
import { Tooltip } from "../../../components/tooltip/tooltip.tsx";
import { runtime } from "../../../runtime.ts";
import { LateRows } from "../drawn-later.tsx";
import { RowIcon, RowMenu } from "../row-parts.tsx";
import { Section, SettingRow } from "../section.tsx";

/**
 * Has no box of its own, so icon and text take part in the row's layout directly. Opacity would do
 * nothing on such an element, which is why it is set on the children.
 */
const KeyText = styled.div`
  display: contents;

  &[data-dimmed] > * {
    opacity: 0.8;
  }
`;

/**
 * The automatic margin holds the count at the right even when there is no button beside it.
 */
const Footer = styled.div`
  display: flex;
  justify-content: space-between;
  color: var(--text-muted);
  font-size: 12px;

  span {
    margin-left: auto;
  }
`;

/**
 * Pixels, told to LateRows as the height of one row. Keep it in step with the height that KeyRow
 * really takes.
 */
const keyRowHeight = 72;

/** The keys by which programs reach the open space. */
export const ApiKeysSection = observer(function ApiKeysSection() {
  const store = apiKeysOf(runtime);
  // The key the prompt asks about, or null while no prompt is open. The whole key is kept, since
  // the prompt needs its name and the store its id.
  const [deleted, setDeleted] = useState<ApiKey | null>(null);
  const newButton = useRef<HTMLButtonElement>(null);
  // Comes after the hooks, so that they run in the same order with and without an open space.
  if (!runtime.space.currentSpaceId) {
    return <Section title={t`API Keys`} description={t`Select a space from the sidebar.`} />;
  }

  const { creating, error, keys, visibleKeys } = store;
  // The prompt closes after the store has finished, so it can show the progress of the deletion
  // until then.
  const confirmDelete = async ({ id }: ApiKey) => {
    await store.change(id, "delete");
    setDeleted(null);
  };
  // The search field, count and callouts go by two lists: keys tells whether there are any,
  // visibleKeys what is left to show. With no keys, the callout invites the user to create one;
  // with keys but none visible, it says that the search found nothing. While a key is being
  // created, the card is drawn even without rows, because the form stands in it.
  return (
    <Section
      title={t`API Keys`}
      description={t`Scoped to this space. Used by processes and integrations.`}
      action={
        !creating && (
          <IconButton
            ref={newButton}
            aria-label={t`New API key`}
            onClick={() => store.startCreate()}
          >
            <PlusIcon size={14} />
          </IconButton>
        )
      }
    >
      {keys.length > 0 && (
        <SearchField
          value={store.searchQuery}
          placeholder={t`Filter API keys…`}
          onChange={(query) => store.setSearchQuery(query)}
        />
      )}
      {(visibleKeys.length > 0 || creating) && (
        <Card>
          <LateRows rowHeight={keyRowHeight}>
            {visibleKeys.map((apiKey) => (
              <KeyRow key={apiKey.id} apiKey={apiKey} onDelete={setDeleted} />
            ))}
          </LateRows>
          {creating && <NewKeyRow newButton={newButton} />}
        </Card>
      )}
      {keys.length === 0 && !creating && (
        <InfoCallout icon={<KeyIcon size={16} />}>
          {t`No API keys yet. Create one for processes and integrations.`}
        </InfoCallout>
      )}
      {keys.length > 0 && visibleKeys.length === 0 && (
        <InfoCallout>{t`No API keys match your search.`}</InfoCallout>
      )}
      {keys.length > 0 && <KeyCount />}
      {error && <FieldError role="alert">{error}</FieldError>}
      {deleted && (
        <ConfirmPrompt
          danger
          title={t`Delete API key`}
          description={t`Permanently delete "${{ name: deleted.name }}"? Any process using this key will lose access.`}
          confirmLabel={store.deletingId ? t`Deleting…` : t`Delete`}
          loading={store.deletingId !== null}
          onConfirm={() => void confirmDelete(deleted)}
          onCancel={() => setDeleted(null)}
        />
      )}
    </Section>
  );
});

const KeyCount = observer(function KeyCount() {
  const store = apiKeysOf(runtime);
  // The button names what the next step can really bring: with a page size of 20 and 7 keys hidden
  // it says 7, and with none hidden it isn't drawn.
  const more = Math.min(pageSize, store.hiddenKeyCount);
  return (
    <Footer>
      {more > 0 && (
        <ShowMoreButton onClick={() => store.showMore()}>{t`Show ${more} more`}</ShowMoreButton>
      )}
      <span>{store.listCountLabel}</span>
    </Footer>
  );
});

interface KeyRowProps {
  apiKey: ApiKey;
  onDelete(apiKey: ApiKey): void;
}

const KeyRow = observer(function KeyRow({ apiKey, onDelete }: KeyRowProps) {
  const store = apiKeysOf(runtime);
  const { id, name } = apiKey;
  // The status depends on the time as well as on the key, so it is worked out on each draw instead
  // of being read from the key.
  const { text, isActive } = apiKeyStatus(apiKey, nowByTheMinute());
  // The store remembers a single copied id, so the check mark moves from row to row and doesn't
  // show on two keys at once.
  const isCopied = store.copiedId === id;
  const copyText = isCopied ? t`Copied` : t`Copy key`;
  // The attribute must be absent for an active key: React would write false as text, and the style
  // matches any value. In the menu, the entries for switching on and off have separate conditions,
  // so a key that is neither active nor revoked offers just its deletion.
  return (
    <SettingRow>
      <KeyText data-dimmed={!isActive || undefined}>
        <RowIcon>
          <KeyIcon size={16} />
        </RowIcon>
        <ListRowText>
          <ListRowTitle>{name}</ListRowTitle>
          <ListRowSubtitle>{text}</ListRowSubtitle>
        </ListRowText>
      </KeyText>
      <Tooltip content={copyText}>
        <IconButton $variant="plain" aria-label={copyText} onClick={() => void store.copyKey(id)}>
          {isCopied ? <CheckIcon size={14} /> : <CopyIcon size={14} />}
        </IconButton>
      </Tooltip>
      <RowMenu name={name}>
        {isActive && (
          <BrowserMenuItem onSelect={() => void store.change(id, "deactivate")}>
            {t`Deactivate`}
          </BrowserMenuItem>
        )}
        {apiKey.revoked_at !== null && (
          <BrowserMenuItem onSelect={() => void store.change(id, "activate")}>
            {t`Activate`}
          </BrowserMenuItem>
        )}
        <BrowserMenuItem danger onSelect={() => onDelete(apiKey)}>
          {t`Delete`}
        </BrowserMenuItem>
      </RowMenu>
    </SettingRow>
  );
});

interface NewKeyRowProps {
  /** Stands there again once the row is gone, and the keyboard with it. */
  newButton: RefObject<HTMLButtonElement | null>;
}

const NewKeyRow = observer(function NewKeyRow({ newButton }: NewKeyRowProps) {
  const store = apiKeysOf(runtime);
  // The work is all in the cleanup, which runs when the row goes away, after a created key as well
  // as after Cancel.
  useEffect(
    () => () => {
      // The ref is read this late on purpose: while the row is open the plus button isn't drawn
      // and the ref is null, but by now the button is back. If the user has already moved the
      // focus elsewhere, it stays there.
      if (isFocusNowhere()) newButton.current?.focus({ preventScroll: true });
    },
    [newButton],
  );
  // Without preventDefault the browser would send the form and load the page anew. The store is
  // asked again here, so that its present state decides and not the button as last drawn.
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (store.canSubmitCreate) void store.createKey();
  };
  return (
    <SettingRow as="form" onSubmit={submit}>
      <RowIcon>
        <KeyIcon size={16} />
      </RowIcon>
      <TextInput
        autoFocus
        maxLength={maxNameLength}
        value={store.newName}
        placeholder={t`New API key`}
        aria-label={t`New API key`}
        onChange={({ target }) => store.setNewName(target.value)}
      />
      <Button onClick={() => store.cancelCreate()}>{t`Cancel`}</Button>
      <PrimaryButton type="submit" disabled={!store.canSubmitCreate}>
        {store.loading ? t`Creating…` : t`Create`}
      </PrimaryButton>
    </SettingRow>
  );
});
