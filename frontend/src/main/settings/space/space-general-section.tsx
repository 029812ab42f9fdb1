/*
 * Shows the logo, name and ID of the open space, and below them the theme, the language and, where
 * the local computer can be controlled, the switch for screen readers. The components keep no
 * state of their own: each reads from a store of the runtime and calls back into it. The name is
 * edited as a draft in the space settings and goes out when the form is submitted.
 */
import { t } from "@lingui/core/macro";
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { observer } from "mobx-react-lite";
import type { FormEvent } from "react";
import styled from "styled-components";
import { spaceSettingsOf } from "#shared/runtime/session/spaces/space-settings.ts";
import { maxNameLength } from "#shared/types/typed-name.ts";
import { LetterTile } from "../../../components/avatar/letter-tile.tsx";
import { Button } from "../../../components/button/button.tsx";
import { TextInput } from "../../../components/field/text-input.ts";
import { CopyableValue } from "../../../components/form/copyable-value.tsx";
import { FieldError } from "../../../components/form/field-parts.tsx";
import { SegmentedControl } from "../../../components/form/segmented-control.tsx";
import { SwitchButton, SwitchKnob } from "../../../components/form/switches.tsx";
import { Card } from "../../../components/page/card.ts";
import { fontSizes, spacing } from "../../../components/tokens/sizes.ts";
import { runtime } from "../../../runtime.ts";
import { PictureSetting } from "../picture/picture-setting.tsx";
import { ButtonRow, FieldRow, NamedRow } from "../row-parts.tsx";
import { Section } from "../section.tsx";

const NameForm = styled.form`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
`;

const Trailing = styled.span`
  display: flex;
  flex: none;
  align-items: center;
  gap: ${spacing.sm}px;
  color: var(--text-muted);
  font-size: ${fontSizes.body}px;
`;

/** How the open space is called and looks, and in which theme and language the user works. */
export const SpaceGeneralSection = observer(function SpaceGeneralSection() {
  // Without an open space the hint is the whole section, so everything below can count on an id.
  const { currentSpaceId } = runtime.space;
  if (!currentSpaceId) {
    return <Section title={t`General`} description={t`Select a space from the sidebar.`} />;
  }
  // Read here and not in SpaceName, because the message stands below the card and not within the
  // row of the name.
  const nameError = spaceSettingsOf(runtime).errorOf("rename");
  // The clip on the second card keeps what its rows paint, such as a background, within the
  // outline of the card. Unlike hidden, it doesn't turn the card into a scroll container.
  return (
    <Section title={t`General`} description={t`Space name and logo.`}>
      <LogoSetting spaceId={currentSpaceId} />
      <Card>
        <FieldRow title={t`Space name`}>
          <SpaceName />
        </FieldRow>
        <FieldRow title={t`Space ID`}>
          <CopyableValue monospace text={currentSpaceId} copy={currentSpaceId} />
        </FieldRow>
      </Card>
      {nameError && <FieldError role="alert">{nameError}</FieldError>}
      <Card style={{ overflow: "clip" }}>
        <ThemeSetting />
        <LanguageSetting />
        {runtime.canControlLocalComputer && <ScreenReaderSetting />}
      </Card>
    </Section>
  );
});

const LogoSetting = observer(function LogoSetting({ spaceId }: { spaceId: string }) {
  const settings = spaceSettingsOf(runtime);
  // The label below uses || and not ??, so an empty name leads to the letter S just as a missing
  // space does.
  const { currentSpace, currentSpaceLogoUrl } = runtime.space;
  return (
    <PictureSetting
      title={t`Space logo`}
      cropTitle={t`Crop space logo`}
      cropShape="rect"
      error={settings.errorOf("logo")}
      onSave={(logo) => settings.updateLogo(spaceId, logo)}
    >
      <LetterTile
        size={40}
        kind="space"
        seed={spaceId}
        label={currentSpace?.name || "S"}
        src={currentSpaceLogoUrl}
      />
    </PictureSetting>
  );
});

const SpaceName = observer(function SpaceName() {
  const settings = spaceSettingsOf(runtime);
  // The draft is held by the store and not by this component, so the text is still known there
  // when the component is unmounted.
  const { isRenaming, nameDraft, nameDraftChanged } = settings;
  const save = (event: FormEvent) => {
    // Otherwise the browser would submit the form itself and load the page anew.
    event.preventDefault();
    // Not awaited: isRenaming shows the progress on the button, and a failure is read through
    // errorOf("rename") in SpaceGeneralSection.
    void settings.saveNameDraft();
  };
  // Being a form, it is saved with Enter too. While its submit button is disabled the browser
  // ignores Enter as well, so neither an unchanged draft nor a second save during a rename gets
  // through.
  return (
    <NameForm onSubmit={save}>
      <TextInput
        aria-label={t`Space name`}
        placeholder={t`Space name`}
        maxLength={maxNameLength}
        value={nameDraft}
        // A disabled field would lose the keyboard.
        readOnly={isRenaming}
        aria-disabled={isRenaming}
        onChange={({ target }) => settings.setNameDraft(target.value)}
      />
      <Button type="submit" disabled={isRenaming || !nameDraftChanged}>
        {isRenaming ? t`Saving…` : t`Save`}
      </Button>
    </NameForm>
  );
});

const ThemeSetting = observer(function ThemeSetting() {
  const { theme } = runtime;
  // The arrow function calls setMode on the theme, so that the method keeps its object, which a
  // bare reference would lose.
  return (
    <NamedRow title={t`App theme`}>
      <SegmentedControl
        size="small"
        options={theme.options}
        value={theme.mode}
        onChange={(mode) => theme.setMode(mode)}
      />
    </NamedRow>
  );
});

const ScreenReaderSetting = observer(function ScreenReaderSetting() {
  const { terminal } = runtime;
  // One text serves as the visible title and as the label of the switch, which has only a knob in
  // it and so no name of its own.
  const title = t`Screen reader in terminals`;
  return (
    <NamedRow title={title}>
      <SwitchButton
        on={terminal.hasScreenReader}
        onClick={() => terminal.toggleScreenReader()}
        aria-label={title}
      >
        <SwitchKnob />
      </SwitchButton>
    </NamedRow>
  );
});

const LanguageSetting = observer(function LanguageSetting() {
  const { locale } = runtime;
  // The object in the subtitle gives the placeholder a name, so translators see "language" in the
  // message and not a bare number. The row only opens the picker; the choice itself is handled
  // elsewhere.
  return (
    <ButtonRow
      title={t`Language`}
      subtitle={t`Current: ${{ language: locale.currentLocaleLabel }}`}
      onClick={() => locale.openPicker()}
    >
      <Trailing>
        {t`Change Language`}
        <CaretRightIcon size={12} />
      </Trailing>
    </ButtonRow>
  );
});
