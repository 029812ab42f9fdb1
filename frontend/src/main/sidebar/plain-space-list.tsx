/*
 * Draws a switcher for spaces whose state lives mostly in the space store: the list, the current
 * id, the draft of a name, the renaming flag and the last error. A click on a row makes its space
 * the current one, and only that row gets the menu of options. Renaming fills the draft and sets
 * the flag, which turns the open row into a text field; Enter, Escape or leaving the field saves
 * the draft and clears the flag. Logo and deletion go to the store as well, the latter after a
 * question.
 */
import { t } from "@lingui/core/macro";
import { DotsThreeIcon } from "@phosphor-icons/react/DotsThree";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { observer } from "mobx-react-lite";
import { type KeyboardEvent, useRef, useState } from "react";
import styled from "styled-components";
import { isComposingKey } from "#shared/runtime/shortcuts/shortcut-keys.ts";
import type { SpaceSummary } from "#shared/types/accounts.ts";
import { LetterTile } from "../../components/avatar/letter-tile.tsx";
import { ChromeIconButton } from "../../components/button/chrome-icon-button.tsx";
import { TextInput } from "../../components/field/text-input.ts";
import {
  BrowserDropdownMenu,
  BrowserDropdownMenuContent,
  BrowserDropdownMenuTrigger,
} from "../../components/menu/browser-dropdown-menu.tsx";
import { BrowserMenuItem } from "../../components/menu/menu-elements.tsx";
import { ConfirmPrompt } from "../../components/overlay/confirm-prompt.tsx";
import { sidebarPillGutter } from "../../components/tokens/sidebar-metrics.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { runtime } from "../../runtime.ts";
import { Choice, Heading, Name, Row } from "./plain-rows.ts";

const Spaces = styled.nav`
  display: flex;
  flex: none;
  flex-direction: column;
  max-height: 40%;
  padding: 0 ${sidebarPillGutter}px ${spacing.md}px;
`;

const TopHeading = styled(Heading)`
  margin-left: var(--window-controls-left);
`;

/**
 * Scrolls once the nav has reached its 40%, while the heading and an error below the list stay in
 * view.
 */
const List = styled.ul`
  padding: 0;
  overflow: auto;
  list-style: none;
`;

const Failure = styled.p`
  padding: ${spacing.field}px;
  color: var(--error);
  font-size: ${fontSizes.small}px;
  overflow-wrap: anywhere;
`;

/** The spaces to switch between; the open one can be renamed, given a logo and deleted. */
export const PlainSpaceList = observer(function PlainSpaceList() {
  const { space, session, wallpaperGate } = runtime;
  return (
    <Spaces aria-label={t`Spaces`}>
      <TopHeading>
        {t`Spaces`}
        {session.isLoggedInAsUser && (
          <ChromeIconButton
            $size={28}
            aria-label={t`New space`}
            onClick={() => wallpaperGate.setForceCreateSpaceScreen(true)}
          >
            <PlusIcon />
          </ChromeIconButton>
        )}
      </TopHeading>
      <List>
        {space.spaces.map((entry) => (
          <SpaceRow key={entry.id} entry={entry} isOpen={entry.id === space.currentSpaceId} />
        ))}
      </List>
      {space.settingsError && <Failure role="alert">{space.settingsError}</Failure>}
    </Spaces>
  );
});

const SpaceRow = observer(function SpaceRow(props: { entry: SpaceSummary; isOpen: boolean }) {
  const { entry, isOpen } = props;
  const { space } = runtime;
  // The renaming flag names no space, so it is taken to mean the open one; without the check of
  // isOpen every row would turn into a field.
  if (isOpen && space.isRenaming) return <RenameRow entry={entry} />;

  const open = () => {
    // Cleared before the switch, so that an old failure does not stay on show and one that the
    // switch itself reports is not wiped.
    space.clearSettingsError();
    void space.setCurrentSpace(entry.id);
  };
  return (
    <Row data-open={isOpen || undefined}>
      <Choice type="button" aria-label={entry.name} aria-current={isOpen} onClick={open}>
        <LetterTile
          kind="space"
          seed={entry.id}
          label={entry.name}
          src={space.logoUrlForSpace(entry.id)}
          size={18}
          letterSize={10}
        />
        <Name>{entry.name}</Name>
      </Choice>
      {isOpen && <SpaceOptions spaceId={entry.id} />}
    </Row>
  );
});

const RenameRow = observer(function RenameRow(props: { entry: SpaceSummary }) {
  const { space } = runtime;
  const save = () => {
    // The draft is handed over before the flag is cleared. The field does not wait for the result.
    void space.saveNameDraft();
    space.setRenaming(false);
  };
  const onKeyDown = ({ key, nativeEvent }: KeyboardEvent) => {
    // While an input method is composing, Enter and Escape belong to it: the Enter that accepts a
    // Japanese word must not end the renaming.
    if (isComposingKey(nativeEvent)) return;
    // Escape takes the same way out as Enter, but puts the old name back into the draft first.
    // With the name "Team" and the draft "Tea", Escape sets "Team" and then saves that.
    if (key === "Escape") space.setNameDraft(props.entry.name);
    if (key === "Escape" || key === "Enter") save();
  };
  // On focus the whole name is selected so that typing replaces it, but only if the draft is
  // unchanged; otherwise the next key would wipe what was already typed.
  return (
    <Row>
      <TextInput
        autoFocus
        $size="sm"
        aria-label={t`Space name`}
        value={space.nameDraft}
        onChange={({ target }) => space.setNameDraft(target.value)}
        // The field also comes back after a change of language, in the middle of a word.
        onFocus={({ target }) => space.nameDraftChanged || target.select()}
        onBlur={save}
        onKeyDown={onKeyDown}
      />
    </Row>
  );
});

const SpaceOptions = observer(function SpaceOptions(props: { spaceId: string }) {
  const { space } = runtime;
  // The input stands outside the menu content, so it is still mounted when the file dialog answers
  // after the menu has closed.
  const logoInput = useRef<HTMLInputElement>(null);
  // Not the store's flag: the question must go with this space, when another window deletes it.
  const [isAsking, setAsking] = useState(false);
  // Stays false until the user picks the delete entry. After that it holds the store's copy, whose
  // fields are spread into the prompt.
  const question = isAsking && space.deleteConfirmCopy;

  const rename = () => {
    // The draft is set before the flag, so the field opens with the current name and not with a
    // leftover draft. The current space is the one of this row, as only the open row has options.
    space.setNameDraft(space.currentSpace?.name ?? "");
    space.setRenaming(true);
  };
  return (
    <>
      <BrowserDropdownMenu width={180}>
        <BrowserDropdownMenuTrigger>
          <ChromeIconButton $size={28} aria-label={t`Space options`}>
            <DotsThreeIcon weight="bold" />
          </ChromeIconButton>
        </BrowserDropdownMenuTrigger>
        <BrowserDropdownMenuContent>
          <BrowserMenuItem onSelect={rename}>{t`Rename`}</BrowserMenuItem>
          <BrowserMenuItem onSelect={() => logoInput.current?.click()}>
            {t`Change logo`}
          </BrowserMenuItem>
          <BrowserMenuItem danger onSelect={() => setAsking(true)}>
            {t`Delete space`}
          </BrowserMenuItem>
        </BrowserDropdownMenuContent>
      </BrowserDropdownMenu>
      <input
        ref={logoInput}
        hidden
        type="file"
        accept="image/*"
        onChange={({ target }) => {
          // The file is taken before the reset below, which empties the list of files. If none was
          // chosen, the logo stays as it is.
          if (target.files?.[0]) void space.updateLogoWithStatus(target.files[0]);
          // A browser reports no change when the same file is chosen twice in a row, so the value
          // is emptied to let the user try that file again.
          target.value = "";
        }}
      />
      {question && (
        <ConfirmPrompt
          danger
          {...question}
          onConfirm={() => void space.deleteSpaceWithStatus(props.spaceId)}
          onCancel={() => setAsking(false)}
        />
      )}
    </>
  );
});
