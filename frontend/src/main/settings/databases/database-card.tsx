import { t } from "@lingui/core/macro";
import { DatabaseIcon } from "@phosphor-icons/react/Database";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import styled from "styled-components";
import { formatShortDate } from "#shared/locale/date-texts.ts";
import { databaseCredentialsOf } from "#shared/runtime/apps/databases/database-credentials-store.ts";
import {
  type DatabaseRow,
  providerLabel,
  type RealtimeSyncDisplay,
  realtimeSyncDisplay,
} from "#shared/runtime/apps/databases/database-entry.ts";
import { databasesOf } from "#shared/runtime/apps/databases/databases-store.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { BrowserMenuItem } from "../../../components/menu/menu-elements.tsx";
import { ConfirmPrompt } from "../../../components/overlay/confirm-prompt.tsx";
import { Card, CardDivider } from "../../../components/page/card.ts";
import { ListRowSubtitle, ListRowText, ListRowTitle } from "../../../components/page/list-row.tsx";
import { spacing } from "../../../components/tokens/sizes.ts";
import { TreeSection } from "../../../components/tree/section/tree-section.tsx";
import { runtime } from "../../../runtime.ts";
import { RowIcon, RowMenu } from "../row-parts.tsx";
import { SettingRow } from "../section.tsx";
import { DatabaseCredentials } from "./database-credentials.tsx";
import { DatabasePrompt } from "./database-prompt.tsx";

const Unavailable = styled(ListRowSubtitle)`
  color: var(--error);
  white-space: normal;
`;

const Tree = styled.div`
  padding: ${spacing.md}px;
`;

const Dot = styled.span`
  width: 7px;
  height: 7px;
  border-radius: 50%;
  forced-color-adjust: none;
  background: currentColor;
`;

const toneColors: Record<RealtimeSyncDisplay["tone"], string> = {
  muted: "var(--text-muted)",
  success: "var(--success)",
  warning: "var(--warning)",
  danger: "var(--error)",
};

/** One database: what it is, how to reach it, and whether apps follow its changes. */
export const DatabaseCard = observer(function DatabaseCard({
  database,
}: {
  database: DatabaseRow;
}) {
  const store = databasesOf(runtime);
  const [asked, setAsked] = useState<"rename" | "delete" | "regenerate" | null>(null);
  const { id, name } = database;
  const close = () => setAsked(null);
  const rename = () => {
    store.clearError();
    setAsked("rename");
  };
  return (
    <Card role="group" aria-label={name}>
      <SettingRow>
        <RowIcon>
          <DatabaseIcon size={16} />
        </RowIcon>
        <DatabaseTexts database={database} />
        <RowMenu name={name}>
          <BrowserMenuItem onSelect={rename}>{t`Rename`}</BrowserMenuItem>
          <BrowserMenuItem danger onSelect={() => setAsked("delete")}>
            {t`Delete`}
          </BrowserMenuItem>
        </RowMenu>
      </SettingRow>
      <CardDivider />
      <DatabaseCredentials databaseId={id} onRegenerate={() => setAsked("regenerate")} />
      <CardDivider />
      <Tree>
        <RealtimeSync database={database} />
      </Tree>
      {asked === "rename" && (
        <DatabasePrompt
          contentKey={PanelContentKey.RenameDatabase}
          busy={store.isBusy("rename", id)}
          currentName={name}
          onName={(newName) => store.renameDatabase(id, newName)}
          onClose={close}
        />
      )}
      {asked === "regenerate" && <RegeneratePrompt databaseId={id} onClose={close} />}
      {asked === "delete" && <DeletePrompt database={database} onClose={close} />}
    </Card>
  );
});

const DatabaseTexts = observer(function DatabaseTexts({ database }: { database: DatabaseRow }) {
  const { created_at, name, status, status_detail } = database;
  const created = t`Created ${{ day: formatShortDate(created_at) }}`;
  return (
    <ListRowText>
      <ListRowTitle>{name}</ListRowTitle>
      <ListRowSubtitle>{t`${{ provider: providerLabel(database) }} database · ${created}`}</ListRowSubtitle>
      {status === "unavailable" && (
        <Unavailable title={status_detail ?? undefined}>
          {status_detail
            ? t`Unavailable · ${status_detail}. Delete this database and create a new one.`
            : t`Unavailable · delete this database and create a new one.`}
        </Unavailable>
      )}
    </ListRowText>
  );
});

const RealtimeSync = observer(function RealtimeSync({ database }: { database: DatabaseRow }) {
  const { id } = database;
  const { action, actionLabel, error, label, tone, url } = realtimeSyncDisplay(database);
  const change = () => action && void databasesOf(runtime).changeSync(id, action);
  return (
    <TreeSection
      id={`db-sync-${id}`}
      title={t`Realtime sync`}
      tooltip={t`Realtime lets your apps subscribe and react instantly to database changes.`}
      items={[
        {
          id: `${id}-sync`,
          icon: <Dot style={{ color: toneColors[tone] }} />,
          label,
          sublabel: url,
          tooltip: error,
          actions: actionLabel ? [{ label: actionLabel, onSelect: change }] : [],
        },
      ]}
    />
  );
});

interface RegeneratePromptProps {
  databaseId: string;
  onClose(): void;
}

const RegeneratePrompt = observer(function RegeneratePrompt({
  databaseId,
  onClose,
}: RegeneratePromptProps) {
  const credentials = databaseCredentialsOf(runtime);
  const { isLoading } = credentials.of(databaseId);
  const regenerate = async () => {
    await credentials.generateCredentials(databaseId);
    onClose();
  };
  return (
    <ConfirmPrompt
      danger
      title={t`Regenerate credentials`}
      description={t`This resets the database password. Old credentials stop working immediately.`}
      confirmLabel={isLoading ? t`Regenerating…` : t`Regenerate`}
      loading={isLoading}
      onConfirm={() => void regenerate()}
      onCancel={onClose}
    />
  );
});

interface DeletePromptProps {
  database: DatabaseRow;
  onClose(): void;
}

const DeletePrompt = observer(function DeletePrompt({ database, onClose }: DeletePromptProps) {
  const store = databasesOf(runtime);
  const { id, name } = database;
  const isDeleting = store.isBusy("delete", id);
  const remove = async () => {
    await store.deleteDatabase(id);
    onClose();
  };
  return (
    <ConfirmPrompt
      danger
      title={t`Delete database`}
      description={t`Delete "${name}" and all its data? The database will be permanently removed after 14 days.`}
      confirmMatch={name}
      confirmLabel={isDeleting ? t`Deleting…` : t`Delete`}
      loading={isDeleting}
      onConfirm={() => void remove()}
      onCancel={onClose}
    />
  );
});
