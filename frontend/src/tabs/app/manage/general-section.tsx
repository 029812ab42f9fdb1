/*
 * Shows an app's icon, name and subtitle in a card and, below it, a form for changing the name.
 * Both parts work on the same `naming.name`, an `EditedText`, so a change to its value reaches the
 * heading without a callback between them.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import type { EditedText } from "#shared/runtime/apps/app-tab/live/edited-text.ts";
import type { OpenApp } from "#shared/runtime/apps/app-tab/open-app.ts";
import { maxNameLength } from "#shared/types/typed-name.ts";
import { TextInput } from "../../../components/field/text-input.ts";
import { AppIcon } from "../../../components/icon/app-icon.tsx";
import { Card } from "../../../components/page/card.ts";
import { CardGroup, CardHeaderRow } from "./card-parts.tsx";
import { EditedTextCard } from "./edited-text-card.tsx";

/** What an app is called. */
export const GeneralSection = observer(function GeneralSection({ app }: { app: OpenApp }) {
  const { appId, data, naming } = app;
  // The heading and the icon use `value`, while the field in `AppNameEditor` is bound to `input`,
  // the text being typed.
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

/**
 * Reads `input` in an observer of its own, so typing redraws the editor without involving the
 * section around it. The field is read-only during a save, which keeps the text from changing
 * under it.
 */
const AppNameEditor = observer(function AppNameEditor({ name }: { name: EditedText }) {
  return (
    <EditedTextCard text={name} label={t`App name`} saveLabel={t`Save changes`}>
      <TextInput
        autoComplete="off"
        maxLength={maxNameLength}
        value={name.input}
        readOnly={name.isSaving}
        aria-disabled={name.isSaving}
        onChange={({ target }) => name.type(target.value)}
      />
    </EditedTextCard>
  );
});
