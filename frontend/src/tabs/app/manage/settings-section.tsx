/*
 * Draws the card from which an app can be deleted. A click starts `live.delete()` without waiting
 * for its promise; the progress comes back through `live.isDeleting`, which this observer reads
 * while it renders.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import type { OpenApp } from "#shared/runtime/apps/app-tab/open-app.ts";
import { DangerButton } from "../../../components/button/button.tsx";
import { Card } from "../../../components/page/card.ts";
import { CardGroup, CardHeaderRow } from "./card-parts.tsx";

/** What can't be undone. */
export const SettingsSection = observer(function SettingsSection({ app }: { app: OpenApp }) {
  // `loading` gets either false or a text, so "Deleting…" is handed to the button just while the
  // deletion runs.
  const { live } = app;
  return (
    <CardGroup title={t`Danger zone`}>
      <Card $variant="outline">
        <CardHeaderRow
          title={t`Delete app`}
          subtitle={t`Permanently delete this app.`}
          actions={
            <DangerButton
              loading={live.isDeleting && t`Deleting…`}
              onClick={() => void live.delete()}
            >
              {t`Delete app`}
            </DangerButton>
          }
        />
      </Card>
    </CardGroup>
  );
});
