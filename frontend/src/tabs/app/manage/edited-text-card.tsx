/*
 * Puts a field handed in as `children` into a form with a label, an error and a save button,
 * driven by one `EditedText`. The card doesn't touch the input itself: the caller's field has to
 * write into the same `EditedText` that is passed as `text`, or saving would not concern what was
 * typed.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import type { FormEvent, ReactNode } from "react";
import styled from "styled-components";
import type { EditedText } from "#shared/runtime/apps/app-tab/live/edited-text.ts";
import { PrimaryButton } from "../../../components/button/button.tsx";
import { FieldError, FieldLabel } from "../../../components/form/field-parts.tsx";
import { Card } from "../../../components/page/card.ts";
import { cardPadding, spacing } from "../../../components/tokens/sizes.ts";

const Form = styled.form`
  display: flex;
  flex-direction: column;
  gap: ${spacing.lg}px;
  padding: ${cardPadding};

  & > button {
    align-self: flex-end;
  }
`;

interface EditedTextCardProps {
  text: EditedText;
  label: string;
  saveLabel: string;
  /** The field. */
  children: ReactNode;
}

/** A text of an app that its user changes and saves. */
export const EditedTextCard = observer(function EditedTextCard(props: EditedTextCardProps) {
  const { text, label, saveLabel, children } = props;
  const submit = (event: FormEvent) => {
    // Keeps the browser from submitting the form and reloading the page. Pressing Enter in a field
    // arrives here as well as a click on the button.
    event.preventDefault();
    void text.save();
  };
  return (
    <Card>
      <Form onSubmit={submit}>
        <FieldLabel label={label}>{children}</FieldLabel>
        {text.error && <FieldError role="alert">{text.error}</FieldError>}
        <PrimaryButton
          $size="lg"
          type="submit"
          disabled={!text.canSave}
          loading={text.isSaving && t`Saving…`}
        >
          {saveLabel}
        </PrimaryButton>
      </Form>
    </Card>
  );
});
