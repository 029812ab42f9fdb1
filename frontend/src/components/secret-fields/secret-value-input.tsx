import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { type ChangeEvent, type KeyboardEvent, useState } from "react";
import styled from "styled-components";
import { isPlainShownSecretField } from "#shared/runtime/control/vault/field-types.ts";
import type { FieldDraft } from "#shared/runtime/control/vault/secret-fields-draft.ts";
import { MASKED_SECRET_VALUE } from "#shared/runtime/control/vault/secret-record.ts";
import { isComposingKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import type { AutofillFieldType } from "#shared/types/secret.ts";
import { TextInput } from "../field/text-input.ts";
import { controlSizes } from "../tokens/sizes.ts";

/** One line high until there are more. */
const Lines = styled(TextInput)`
  height: auto;
  min-height: ${controlSizes.md.height}px;
  max-height: 200px;
  padding-block: 6px;
  line-height: 18px;
  resize: none;
  field-sizing: content;
`;

/** Keys and certificates have several lines, which an ordinary input would join. */
const typesWithLines: ReadonlySet<AutofillFieldType> = new Set(["text", "note", "secret"]);

interface SecretValueInputProps {
  field: FieldDraft;
  label: string;
  autoFocus?: boolean;
}

/** Shows a sensitive value only while it has the keyboard. */
export const SecretValueInput = observer(function SecretValueInput({
  field,
  label,
  autoFocus,
}: SecretValueInputProps) {
  const [hasFocus, setFocus] = useState(false);
  const value = field.value ?? "";
  const isMasked = value !== "" && !hasFocus && !isPlainShownSecretField(field);
  const shared = {
    autoFocus,
    value: isMasked ? MASKED_SECRET_VALUE : value,
    readOnly: isMasked,
    placeholder: isMasked ? undefined : t`Empty`,
    "aria-label": label,
    "data-secret": isPlainShownSecretField(field) ? undefined : "",
    // Else the browser may write the value to the disk, or send it away to be checked.
    autoComplete: "off",
    spellCheck: false,
    onFocus: () => setFocus(true),
    onBlur: () => setFocus(false),
  };

  if (!typesWithLines.has(field.type)) {
    return <TextInput {...shared} onChange={({ target }) => field.setValue(target.value)} />;
  }
  return (
    <Lines
      as="textarea"
      {...shared}
      {...{ rows: 1 }}
      onChange={(event) => field.setValue(textAfter(event))}
      onKeyDown={submitOnEnter}
    />
  );
});

/** A key is often copied with the end of its line, which is no part of it. */
function textAfter({ target, nativeEvent }: ChangeEvent<HTMLInputElement>): string {
  const isPasted = (nativeEvent as InputEvent).inputType === "insertFromPaste";
  return isPasted ? target.value.replace(/^(.+)\n$/, "$1") : target.value;
}

/** As in the inputs around it. Shift+Enter begins a line. */
function submitOnEnter(event: KeyboardEvent<HTMLInputElement>) {
  if (event.key !== "Enter" || event.shiftKey || isComposingKey(event.nativeEvent)) return;
  event.preventDefault();
  event.currentTarget.form?.requestSubmit();
}
