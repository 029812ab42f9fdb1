/*
 * A form that creates a folder, renames one, or edits the name and address of a bookmark. What was
 * typed is laid over the values from props; the trimmed result decides whether saving is possible
 * and is what "save" sends. While busy is set, the form can be neither changed, sent nor
 * cancelled.
 */
import { t } from "@lingui/core/macro";
import { type FormEvent, type KeyboardEvent, useState } from "react";
import { isComposingKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import { maxNameLength } from "#shared/types/typed-name.ts";
import { Button, PrimaryButton } from "../../components/button/button.tsx";
import { TextInput } from "../../components/field/text-input.ts";
import { FieldLabel } from "../../components/form/field-parts.tsx";
import { DialogText } from "../../components/modal/dialog-speech.tsx";
import { ModalBody, ModalHeader } from "../../components/modal/modal-header.tsx";
import { DialogButtons, DialogForm } from "../dialogs/dialog-buttons.ts";
import type { PanelContentProps } from "../panel-content.ts";

interface BookmarkEditProps extends PanelContentProps {
  /** "create" is for a folder. */
  mode: "create" | "edit";
  title: string;
  /** Null for a folder. */
  url: string | null;
  isFolder: boolean;
  busy: boolean;
}

/** Names a folder, or says where a bookmark leads and what it is called. */
export function BookmarkEdit(props: BookmarkEditProps) {
  const { busy, isFolder, onAction } = props;
  // What is not touched follows a change from another device.
  const [typed, setTyped] = useState<{ title?: string; url?: string }>({});
  // A folder's null becomes an empty string, so that the comparisons below deal with strings
  // alone.
  const before = { title: props.title, url: props.url ?? "" };
  // Only fields that were typed in replace their value from props. After typing a title, the url
  // still follows props.url; a cleared title stays empty, because its key exists.
  const shown = { ...before, ...typed };
  // Trimmed apart from shown, which the inputs display: a space at the end must survive until the
  // next word is typed.
  const [title, url] = [shown.title.trim(), shown.url.trim()];
  const isComplete = title !== "" && (isFolder || url !== "");
  // Compares trimmed text, so "News" typed as "News " is no change and cannot be saved.
  const isChanged = title !== before.title || (!isFolder && url !== before.url);
  const canSave = !busy && isComplete && isChanged;

  // The check covers the header and Escape too, which a disabled Cancel button would not stop.
  const cancel = () => {
    if (!busy) onAction({ type: "cancel" });
  };
  const save = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load a page.
    event.preventDefault();
    // For a folder the action has no url key at all, not an empty one.
    if (canSave) onAction({ type: "save", title, ...(!isFolder && { url }) });
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // While text is being composed, Escape belongs to the input method and must not close the
    // dialog.
    if (event.key === "Escape" && !isComposingKey(event.nativeEvent)) cancel();
  };
  // A disabled field would lose the keyboard, also for the next try.
  const field = { readOnly: busy, "aria-disabled": busy, onKeyDown };
  const texts = textsOf(props);
  // The name is selected on focus only until it is edited, so coming back to the field does not
  // put typed text at risk of being overwritten.
  return (
    <>
      <ModalHeader title={texts.heading} onClose={cancel} />
      <ModalBody>
        <DialogForm onSubmit={save}>
          <DialogText>{texts.description}</DialogText>
          <FieldLabel label={t`Name`}>
            <TextInput
              {...field}
              autoFocus
              maxLength={maxNameLength}
              value={shown.title}
              onFocus={({ target }) => typed.title === undefined && target.select()}
              onChange={({ target }) => setTyped({ ...typed, title: target.value })}
            />
          </FieldLabel>
          {!isFolder && (
            <FieldLabel label={t`URL`}>
              <TextInput
                {...field}
                spellCheck={false}
                value={shown.url}
                onChange={({ target }) => setTyped({ ...typed, url: target.value })}
              />
            </FieldLabel>
          )}
          <DialogButtons>
            <Button disabled={busy} onClick={cancel}>{t`Cancel`}</Button>
            <PrimaryButton type="submit" disabled={!canSave}>
              {busy ? texts.busyLabel : texts.saveLabel}
            </PrimaryButton>
          </DialogButtons>
        </DialogForm>
      </ModalBody>
    </>
  );
}

/**
 * "create" is tested first and ignores isFolder; only "edit" tells a folder from a bookmark.
 */
function textsOf({ mode, isFolder }: Pick<BookmarkEditProps, "mode" | "isFolder">) {
  if (mode === "create") {
    return {
      heading: t`New folder`,
      description: t`Create a folder in this location.`,
      saveLabel: t`Create`,
      busyLabel: t`Creating…`,
    };
  }
  return {
    heading: isFolder ? t`Rename folder` : t`Edit bookmark`,
    description: isFolder
      ? t`Pick a new name for this folder.`
      : t`Update the bookmark name or URL.`,
    saveLabel: t`Save`,
    busyLabel: t`Saving…`,
  };
}
