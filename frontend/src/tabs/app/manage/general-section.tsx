import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import type { FormEvent } from "react";
import type { EditedText } from "#shared/runtime/app-tab/live/edited-text.ts";
import type { OpenApp } from "#shared/runtime/app-tab/open-app.ts";
import { PrimaryButton } from "../../../components/button/button.tsx";
import { TextInput } from "../../../components/field/text-input.ts";
import { FieldError, FieldLabel } from "../../../components/form/field-parts.tsx";
import { AppIcon } from "../../../components/icon/app-icon.tsx";
import { Card } from "../../../components/page/card.ts";
import { CardForm, CardGroup, CardHeaderRow } from "./card-parts.tsx";

/** What an app is called. */
export const GeneralSection = observer(function GeneralSection({ app }: { app: OpenApp }) {
  const { appId, data, naming } = app;
  const name = naming.name.value;
  return (
    <>
      <Card>
        <CardHeaderRow
          icon={<AppIcon appId={appId} appName={name} size={34} />}
          title={name}
          subtitle={data.config?.subtitle ?? t`No subtitle yet`}
        />
      </Card>
      <CardGroup subtitle={t`Change your app name.`}>
        <AppNameEditor name={naming.name} />
      </CardGroup>
    </>
  );
});

const AppNameEditor = observer(function AppNameEditor({ name }: { name: EditedText }) {
  const submit = (event: FormEvent) => {
    event.preventDefault();
    void name.save();
  };
  return (
    <Card>
      <CardForm onSubmit={submit}>
        <FieldLabel label={t`App name`}>
          <TextInput
            autoComplete="off"
            value={name.input}
            disabled={name.isSaving}
            onChange={({ target }) => name.type(target.value)}
          />
        </FieldLabel>
        {name.error && <FieldError role="alert">{name.error}</FieldError>}
        <PrimaryButton
          $size="lg"
          type="submit"
          disabled={!name.canSave}
          loading={name.isSaving && t`Saving…`}
        >
          {t`Save changes`}
        </PrimaryButton>
      </CardForm>
    </Card>
  );
});
