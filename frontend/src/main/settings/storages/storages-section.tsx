/*
 * Lists the object storages of the open space in one card, the managed ones before the connected
 * ones. Both kinds are drawn by StorageRow, which brings the icon, the texts and a menu for
 * copying the ID; connected ones add an item to disconnect. That item only puts the storage into
 * the leaving state, which opens a prompt, and confirming there clears the state and calls the
 * store.
 */
import { t } from "@lingui/core/macro";
import { HardDrivesIcon } from "@phosphor-icons/react/HardDrives";
import { observer } from "mobx-react-lite";
import { type ReactNode, useState } from "react";
import { formatRelativeAge } from "#shared/locale/relative-age.ts";
import {
  type StorageEntry,
  storageDetails,
  storagesOf,
  storageTitle,
} from "#shared/runtime/files/storages-store.ts";
import { BrowserMenuItem } from "../../../components/menu/menu-elements.tsx";
import { nowByTheMinute } from "../../../components/minute-clock.ts";
import { ConfirmPrompt } from "../../../components/overlay/confirm-prompt.tsx";
import { Card } from "../../../components/page/card.ts";
import { InfoCallout } from "../../../components/page/info.tsx";
import { ListRowSubtitle, ListRowText, ListRowTitle } from "../../../components/page/list-row.tsx";
import { Tooltip } from "../../../components/tooltip/tooltip.tsx";
import { runtime } from "../../../runtime.ts";
import { RowIcon, RowMenu } from "../row-parts.tsx";
import { Section, SettingRow } from "../section.tsx";

/** The object storages of the open space: the service's own, and the buckets that members have connected. */
export const StoragesSection = observer(function StoragesSection() {
  const store = storagesOf(runtime);
  // Keeps the storage itself and not just a flag, since the prompt needs its bucket for the text
  // and its id for the deletion. Null means that no prompt is open.
  const [leaving, setLeaving] = useState<StorageEntry | null>(null);
  const { connectedStorages, managedStorages } = store;
  // Closes the prompt first and doesn't wait for the store, so it is gone while the deletion is
  // still under way. The id is taken from the argument, so clearing the state doesn't affect the
  // call.
  const disconnect = ({ id }: StorageEntry) => {
    setLeaving(null);
    void store.deleteStorage(id);
  };
  // One storage of either kind is enough for the card; the callout shows only when both lists are
  // empty. A managed storage without a region gets the shorter text, without the dot and the
  // region.
  return (
    <Section title={t`Storages`} description={t`Object storage connected to this space.`}>
      {managedStorages.length + connectedStorages.length === 0 ? (
        <InfoCallout icon={<HardDrivesIcon size={16} />}>{t`No connected storages.`}</InfoCallout>
      ) : (
        <Card>
          {managedStorages.map((storage) => (
            <StorageRow
              key={storage.id}
              storage={storage}
              title={t`Tovane Storage`}
              details={
                storage.region
                  ? t`Managed storage · ${{ region: storage.region }}`
                  : t`Managed storage`
              }
              tooltip={t`Managed by Tovane`}
            />
          ))}
          {connectedStorages.map((storage) => (
            <StorageRow
              key={storage.id}
              storage={storage}
              title={storageTitle(storage)}
              details={storageDetails(storage)}
              tooltip={storageDetails(storage)}
            >
              <BrowserMenuItem danger onSelect={() => setLeaving(storage)}>
                {t`Disconnect`}
              </BrowserMenuItem>
            </StorageRow>
          ))}
        </Card>
      )}
      {leaving && (
        <ConfirmPrompt
          danger
          title={t`Disconnect storage`}
          description={t`Disconnect "${{ name: leaving.bucket ?? "" }}" from this space? Files in the bucket will not be deleted.`}
          confirmLabel={t`Disconnect`}
          onConfirm={() => disconnect(leaving)}
          onCancel={() => setLeaving(null)}
        />
      )}
    </Section>
  );
});

interface StorageRowProps {
  storage: StorageEntry;
  /**
   * Also the label of the whole row for screen readers, and the name given to its menu.
   */
  title: string;
  details: string;
  /**
   * Belongs to the subtitle. Connected storages repeat their details here, while managed ones say
   * who runs them.
   */
  tooltip: string;
  /** More of its menu. */
  children?: ReactNode;
}

const StorageRow = observer(function StorageRow(props: StorageRowProps) {
  const { children, details, storage, title, tooltip } = props;
  // Reckoned from the shared minute clock and not from a time taken in the row, so that all rows
  // use the same source for their age. The result appears only in the tooltip of the icon.
  const age = formatRelativeAge(storage.created_at, nowByTheMinute());
  // Copies the ID of the storage, not its bucket or title. The second argument is a translated
  // text, and the result isn't waited for.
  const copyId = () => void runtime.copyToClipboard(storage.id, t`Copied ID`);
  // The items passed as children come after Copy ID. A managed storage passes none, so copying is
  // the only item that its menu gets from here.
  return (
    <SettingRow role="group" aria-label={title}>
      <Tooltip content={t`Connected ${age}`}>
        <RowIcon>
          <HardDrivesIcon size={16} />
        </RowIcon>
      </Tooltip>
      <ListRowText>
        <ListRowTitle>{title}</ListRowTitle>
        <Tooltip content={tooltip} side="bottom" align="start">
          <ListRowSubtitle>{details}</ListRowSubtitle>
        </Tooltip>
      </ListRowText>
      <RowMenu name={title}>
        <BrowserMenuItem onSelect={copyId}>{t`Copy ID`}</BrowserMenuItem>
        {children}
      </RowMenu>
    </SettingRow>
  );
});
