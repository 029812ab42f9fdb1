/*
 * Lets the user rename the open space, change its logo and delete it. The draft of the name and
 * the flag that it is being edited live in the space store, while the question before deleting is
 * local to its row. The card is keyed by the space's id, so opening another space builds the rows
 * anew and drops a question still standing. Errors from the store appear below the card, except
 * that a failed deletion moves its error to a toast.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { type KeyboardEvent, useRef, useState } from "react";
import { isComposingKey } from "#shared/runtime/shortcuts/shortcut-keys.ts";
import type { SpaceSummary } from "#shared/types/accounts.ts";
import { Button, DangerButton } from "../../components/button/button.tsx";
import { TextInput } from "../../components/field/text-input.ts";
import { FieldError } from "../../components/form/field-parts.tsx";
import { ConfirmPrompt } from "../../components/overlay/confirm-prompt.tsx";
import { Card } from "../../components/page/card.ts";
import { runtime } from "../../runtime.ts";
import { Setting } from "./plain-page.tsx";

/** The open space can be renamed, given a logo and deleted. */
export const PlainSpaceSettings = observer(function PlainSpaceSettings() {
  const { currentSpace, settingsError } = runtime.space;
  if (!currentSpace) return null;
  return (
    <>
      <Card key={currentSpace.id}>
        <NameSetting name={currentSpace.name} />
        <LogoSetting />
        <DeleteSetting entry={currentSpace} />
      </Card>
      {settingsError && <FieldError role="alert">{settingsError}</FieldError>}
    </>
  );
});

const NameSetting = observer(function NameSetting({ name }: { name: string }) {
  const { space } = runtime;
  // The draft is set before the flag is raised, because the field shows the draft instead of the
  // saved name as soon as the flag is up.
  const change = (draft: string) => {
    space.setNameDraft(draft);
    space.setRenaming(true);
  };
  // Runs on Enter and on blur. The flag keeps a blur without typing from saving, and since it is
  // lowered here, the blur that follows an Enter does not save a second time.
  const save = () => {
    if (space.isRenaming) void space.saveNameDraft();
    space.setRenaming(false);
  };
  const onKeyDown = ({ key, nativeEvent }: KeyboardEvent) => {
    // While an input method composes text, Enter and Escape belong to it, and must neither save
    // the name nor drop the draft.
    if (isComposingKey(nativeEvent)) return;
    // With the flag down the field shows the saved name again, and the later blur finds nothing to
    // save.
    if (key === "Escape") space.setRenaming(false);
    if (key === "Enter") save();
  };
  return (
    <Setting title={t`Space name`}>
      <TextInput
        aria-label={t`Space name`}
        value={space.isRenaming ? space.nameDraft : name}
        onChange={({ target }) => change(target.value)}
        onBlur={save}
        onKeyDown={onKeyDown}
      />
    </Setting>
  );
});

function LogoSetting() {
  const input = useRef<HTMLInputElement>(null);
  return (
    <Setting title={t`Logo`}>
      <Button onClick={() => input.current?.click()}>{t`Change logo`}</Button>
      <input
        ref={input}
        hidden
        type="file"
        accept="image/*"
        onChange={({ target }) => {
          // The file is taken before the field is emptied. Emptying it lets the same file be
          // chosen again, since the browser reports no change when the value stays the same.
          if (target.files?.[0]) void runtime.space.updateLogoWithStatus(target.files[0]);
          target.value = "";
        }}
      />
    </Setting>
  );
}

const DeleteSetting = observer(function DeleteSetting({ entry }: { entry: SpaceSummary }) {
  const { space } = runtime;
  // Not the store's flag: the question must go with this space, when another window deletes it.
  const [isAsking, setAsking] = useState(false);
  const question = isAsking && space.deleteConfirmCopy;
  return (
    <Setting title={t`Delete this space`}>
      <DangerButton onClick={() => setAsking(true)}>{t`Delete space`}</DangerButton>
      {question && (
        <ConfirmPrompt
          danger
          {...question}
          onConfirm={() => void deleteSpace(entry.id)}
          onCancel={() => setAsking(false)}
        />
      )}
    </Setting>
  );
});

/** The page closes with its space, so a failure is told in a toast. */
async function deleteSpace(spaceId: string) {
  const { space, toast } = runtime;
  // The outcome is read from the store's error, so the call must have ended before the next line
  // looks at it.
  await space.deleteSpaceWithStatus(spaceId);
  if (space.settingsError) toast.error(space.settingsError);
  // Cleared after the toast has it; otherwise the same error would also stand below the card of
  // the space that is open next.
  space.clearSettingsError();
}
