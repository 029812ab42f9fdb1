/*
 * Draws the form in which the fields of a secret are named, filled, added and removed. The state
 * lives in the draft that the owner passes in: inputs call setters on its FieldDraft objects, and
 * the MobX observers here draw again when what they read changes. Preset fields come first with a
 * fixed caption, then the added ones, whose names can be edited, and last the menu that adds more.
 * The one thing kept here is which field was added last, so that its value input can take the
 * keyboard.
 */
import { t } from "@lingui/core/macro";
import { DiceFiveIcon } from "@phosphor-icons/react/DiceFive";
import { XIcon } from "@phosphor-icons/react/X";
import { observer } from "mobx-react-lite";
import { type ReactNode, useState } from "react";
import styled from "styled-components";
import { vaultFieldType } from "#shared/runtime/control/vault/field-types.ts";
import { generatePassword } from "#shared/runtime/control/vault/generate-password.ts";
import type {
  FieldDraft,
  SecretFieldsDraft,
} from "#shared/runtime/control/vault/secret-fields-draft.ts";
import type { SecretFieldSource } from "#shared/types/secret.ts";
import { maxNameLength } from "#shared/types/typed-name.ts";
import type { ButtonProps } from "../button/button.tsx";
import { IconButton } from "../button/icon-button.tsx";
import { FieldCaption, FieldGroup } from "../form/field-parts.tsx";
import { Select } from "../select/select.tsx";
import { fontSizes, spacing } from "../tokens/sizes.ts";
import { Tooltip } from "../tooltip/tooltip.tsx";
import { AddSecretFieldMenu } from "./add-secret-field-menu.tsx";
import { SecretValueInput } from "./secret-value-input.tsx";

const Fields = styled.div`
  display: grid;
  gap: ${spacing.lg}px;
`;

/**
 * The first child, a caption or a name input, takes the width that the buttons leave. Without
 * min-width: 0 a long name could not shrink below its content and would push them out.
 */
const Line = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.sm}px;
  min-height: 22px;

  > :first-child {
    flex: 1;
    min-width: 0;
  }
`;

const KeyInput = styled.input`
  padding: 0;
  /* The input below comes into view too. */
  scroll-margin-bottom: 56px;
  border: 0;
  outline: none;
  background: transparent;
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;
  font-weight: 500;

  &::placeholder {
    color: var(--text-muted);
  }

  &:focus {
    color: var(--text-primary);
  }
`;

interface SecretFieldsEditorProps {
  /** Its owner reads from it what to store. */
  draft: SecretFieldsDraft;
  /** "inline" lets the user choose for each field whether it is secret; else its type decides that. */
  fieldSourceMode?: "inline" | "on-add";
}

/** The form for the fields of a secret. */
export const SecretFieldsEditor = observer(function SecretFieldsEditor({
  draft,
  fieldSourceMode = "inline",
}: SecretFieldsEditorProps) {
  // Holds the FieldDraft that addField returned and is compared by identity below. It starts as
  // null, so no added field asks for the keyboard when the form opens with fields already in it.
  // Removing the field needs no reset, since a draft that is no longer listed matches nothing.
  const [focused, setFocused] = useState<FieldDraft | null>(null);
  // Read from the draft during the drawing, which is how observer learns what to watch. Reading
  // them outside it, as in a callback, would not make the form follow the draft.
  const { kind, presetFields, addedFields } = draft;
  // In "on-add" mode this gives false, which React draws as nothing, so preset and added fields
  // can both place the result as it is.
  const sourceSelect = (field: FieldDraft) =>
    fieldSourceMode === "inline" && <SecretSourceSelect field={field} />;
  return (
    <Fields>
      {presetFields.map(({ template: { key, type, label }, field }) => (
        <FieldGroup key={key}>
          <Line>
            <FieldCaption>{label}</FieldCaption>
            {sourceSelect(field)}
            {type === "password" && key === "password" && (
              <SmallIconButton
                label={t`Generate password`}
                onClick={() => field.setValue(generatePassword())}
              >
                <DiceFiveIcon size={14} />
              </SmallIconButton>
            )}
          </Line>
          <SecretValueInput field={field} label={label} />
        </FieldGroup>
      ))}
      {addedFields.map((field) => (
        <AddedField
          key={field.id}
          field={field}
          takesFocus={field === focused}
          canRemove={kind !== "custom" || addedFields.length > 1}
          onRemove={() => draft.removeField(field)}
        >
          {sourceSelect(field)}
        </AddedField>
      ))}
      <div>
        <AddSecretFieldMenu kind={kind} onAdd={(type) => setFocused(draft.addField(type))} />
      </div>
    </Fields>
  );
});

interface AddedFieldProps {
  field: FieldDraft;
  /**
   * Goes to the value input and not to the name, so a new field is ready for its value first.
   */
  takesFocus: boolean;
  /**
   * False just for the last added field of a "custom" secret: with one such field it cannot go,
   * with two either can. For other kinds it is true whatever the count. The button is then hidden
   * by visibility, so it keeps its place and the line does not shift.
   */
  canRemove: boolean;
  onRemove(): void;
  children: ReactNode;
}

const AddedField = observer(function AddedField(props: AddedFieldProps) {
  const { field, takesFocus, canRemove, onRemove, children } = props;
  // The label of the type stands in while the field has no name: as the placeholder of the name
  // input and as the accessible name of the value input. It is not written into field.key.
  const { label } = vaultFieldType(field.type);
  return (
    <FieldGroup>
      <Line>
        <KeyInput
          autoComplete="off"
          spellCheck={false}
          maxLength={maxNameLength}
          value={field.key}
          placeholder={label}
          aria-label={t`Name of the field`}
          onChange={({ target }) => field.setKey(target.value)}
        />
        {children}
        <SmallIconButton
          label={t`Remove field`}
          style={{ visibility: canRemove ? undefined : "hidden" }}
          onClick={onRemove}
        >
          <XIcon size={12} />
        </SmallIconButton>
      </Line>
      {/* Its name stands there already, and in the clear: a password that is typed at once is none. */}
      <SecretValueInput field={field} label={field.key || label} autoFocus={takesFocus} />
    </FieldGroup>
  );
});

/**
 * Two options against a searchThreshold of 4 mean that the list has no search. The cast holds
 * because Select hands back the value of one of its options, and both values listed here are meant
 * as a SecretFieldSource.
 */
const SecretSourceSelect = observer(function SecretSourceSelect({ field }: { field: FieldDraft }) {
  return (
    <Select
      inline
      searchThreshold={4}
      aria-label={t`Kept as`}
      options={[
        { value: "payload", label: t`Secret` },
        { value: "metadata", label: t`Text` },
      ]}
      value={field.source}
      onChange={(source) => field.setSource(source as SecretFieldSource)}
    />
  );
});

/**
 * An icon says nothing to a screen reader, so the one label serves as both tooltip and aria-label.
 * The rest is spread last, so a caller can override the variant and the size.
 */
function SmallIconButton({ label, ...rest }: ButtonProps & { label: string }) {
  return (
    <Tooltip content={label}>
      <IconButton $variant="plain" $size="sm" aria-label={label} {...rest} />
    </Tooltip>
  );
}
