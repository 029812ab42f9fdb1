/*
 * Lists the databases of the open space in two groups: active ones as cards, and those awaiting
 * deletion as rows with a countdown and a way back. The lists, the error and the busy flags are
 * read from one shared store while drawing, so an action on a button shows up here through that
 * store. Creating goes through a prompt whose open state is local to its button.
 */
import { t } from "@lingui/core/macro";
import { DatabaseIcon } from "@phosphor-icons/react/Database";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import {
  type DatabaseRow,
  deletionCountdownLabel,
} from "#shared/runtime/apps/databases/database-entry.ts";
import { databasesOf } from "#shared/runtime/apps/databases/databases-store.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { Button, OutlineButton } from "../../../components/button/button.tsx";
import { FieldError } from "../../../components/form/field-parts.tsx";
import { nowByTheMinute } from "../../../components/minute-clock.ts";
import { Card } from "../../../components/page/card.ts";
import { InfoCallout } from "../../../components/page/info.tsx";
import { ListRowSubtitle, ListRowText, ListRowTitle } from "../../../components/page/list-row.tsx";
import { runtime } from "../../../runtime.ts";
import { DrawnLater } from "../drawn-later.tsx";
import { RowIcon } from "../row-parts.tsx";
import { Section, SettingRow } from "../section.tsx";
import { DatabaseCard } from "./database-card.tsx";
import { DatabasePrompt } from "./database-prompt.tsx";

/** With nothing unfolded in it. */
const cardHeight = 179;

/** The Postgres databases of the open space, and how to reach them. */
export const DatabasesSection = observer(function DatabasesSection() {
  const store = databasesOf(runtime);
  // With no space open the section ends here, with a hint and without the create button, since
  // there is nothing to list or to create in.
  if (!runtime.space.currentSpaceId) {
    return <Section title={t`Databases`} description={t`Select a space from the sidebar.`} />;
  }
  // Of five active databases, those at index 0 to 2 are drawn at once. The other two hold a place
  // at least 179 pixels high until they come near the view or the settings have been open for a
  // while.
  const { activeDbs, deletingDbs, error, hasDatabases } = store;
  return (
    <Section
      title={t`Databases`}
      description={t`Create and manage databases for this space.`}
      action={<CreateDatabaseButton />}
    >
      {!hasDatabases && (
        <InfoCallout icon={<DatabaseIcon size={16} />}>
          {t`No databases yet. Create one to start storing app data.`}
        </InfoCallout>
      )}
      {error && <FieldError role="alert">{error}</FieldError>}
      {activeDbs.map((database, index) => (
        <DrawnLater key={database.id} height={cardHeight} atOnce={index < 3}>
          <DatabaseCard database={database} />
        </DrawnLater>
      ))}
      {deletingDbs.length > 0 && (
        <Card $variant="outline">
          {deletingDbs.map((database) => (
            <DeletingDatabaseRow key={database.id} database={database} />
          ))}
        </Card>
      )}
    </Section>
  );
});

const CreateDatabaseButton = observer(function CreateDatabaseButton() {
  const store = databasesOf(runtime);
  const [isOpen, setOpen] = useState(false);
  // The error belongs to the shared store, and the prompt shows it too. It is cleared before
  // opening, or the reason for an earlier failure would greet the user in a fresh prompt.
  const open = () => {
    store.clearError();
    setOpen(true);
  };
  // The prompt is mounted only while open. It calls onClose once createDatabase answers true, and
  // after a false answer it stays with the name still to be changed.
  return (
    <>
      <OutlineButton left={<PlusIcon size={14} />} onClick={open}>
        {t`Create database`}
      </OutlineButton>
      {isOpen && (
        <DatabasePrompt
          contentKey={PanelContentKey.CreateDatabase}
          busy={store.isBusy("create")}
          onName={(name) => store.createDatabase(name)}
          onClose={() => setOpen(false)}
        />
      )}
    </>
  );
});

/**
 * The countdown is worked out from the clock while drawing and is not stored. The row does nothing
 * itself to leave the list after a restore: that follows from the store's deletingDbs.
 */
const DeletingDatabaseRow = observer(function DeletingDatabaseRow({
  database,
}: {
  database: DatabaseRow;
}) {
  const store = databasesOf(runtime);
  const { id, name } = database;
  // Asked with the id, as several rows may stand here and each shows the progress of its own
  // restore.
  const isRestoring = store.isBusy("restore", id);
  return (
    <SettingRow role="group" aria-label={name}>
      <RowIcon style={{ opacity: 0.5 }}>
        <DatabaseIcon size={16} />
      </RowIcon>
      <ListRowText>
        <ListRowTitle style={{ color: "var(--text-muted)" }}>{name}</ListRowTitle>
        <ListRowSubtitle style={{ color: "var(--error)" }}>
          {deletionCountdownLabel(database, nowByTheMinute())}
        </ListRowSubtitle>
      </ListRowText>
      <Button disabled={isRestoring} onClick={() => void store.restoreDatabase(id)}>
        {isRestoring ? t`Restoring…` : t`Restore`}
      </Button>
    </SettingRow>
  );
});
