/*
 * Lists the browser's downloads under headings, with a search, and lets the user open, save,
 * cancel or remove them. The downloads store holds the list, the search and the actions; the page
 * hands its flat items to GroupedRows, which calls back for the rows in view. A row's buttons
 * follow from the download's state and from where it has been saved. The one thing kept here is
 * the download for which a place in the space is being chosen.
 */
import { t } from "@lingui/core/macro";
import { ArrowCircleDownIcon } from "@phosphor-icons/react/ArrowCircleDown";
import { CheckCircleIcon } from "@phosphor-icons/react/CheckCircle";
import { XIcon } from "@phosphor-icons/react/X";
import { XCircleIcon } from "@phosphor-icons/react/XCircle";
import { observer } from "mobx-react-lite";
import { useRef, useState } from "react";
import styled from "styled-components";
import type { BrowserDownload } from "#shared/runtime/browser/downloads/browser-download.ts";
import type { BrowserDownloadsStore } from "#shared/runtime/browser/downloads/downloads-store.ts";
import { OutlineButton } from "../../components/button/button.tsx";
import { IconButton } from "../../components/button/icon-button.tsx";
import { PassingButton } from "../../components/button/passing-button.tsx";
import { ListRowText } from "../../components/page/list-row.tsx";
import { oneLine } from "../../components/tokens/one-line.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import { useFocusNeighbor } from "../../components/use-focus-neighbor.ts";
import { runtime } from "../../runtime.ts";
import { SaveToSpace } from "../browser/toolbar/save-to-space.tsx";
import { GroupedRows } from "./grouped-rows.tsx";
import { EmptyList, ListPage } from "./list-page.tsx";
import { ListRow, RowButtons, RowSubtitle, RowTitle } from "./list-row.tsx";
import { downloadStatus, percentOf } from "./row-texts.ts";

/**
 * Goes both into the CSS of the row and to GroupedRows, which computes the scroll height from it.
 * If the two differed, rows would drift from their reckoned places.
 */
const rowHeight = 52;

const DownloadRowFrame = styled(ListRow)`
  height: ${rowHeight}px;
`;

const StateGlyph = styled.span`
  display: flex;
  flex: none;
  color: var(--text-secondary);

  &[data-state="completed"] {
    color: var(--success);
  }

  &[data-state="in_progress"] {
    color: var(--blue);
  }
`;

/**
 * Looks like text until it can be pressed: just a download that can be opened is underlined. The
 * outline is removed, so the blue colour is what marks keyboard focus.
 */
const NameButton = styled.button`
  max-width: 100%;
  padding: 0;
  border: 0;
  outline: none;
  background: none;
  color: inherit;
  font: inherit;
  ${oneLine}

  &:enabled {
    text-decoration: underline;
    text-underline-offset: 2px;
  }

  &:focus-visible {
    color: var(--blue);
  }
`;

const Track = styled.div`
  height: 3px;
  margin-top: 3px;
  border-radius: 2px;
  background: var(--fill-hover);
  overflow: hidden;

  > div {
    height: 100%;
    background: var(--blue);
  }
`;

/**
 * Split from the page so that the page's hooks and reads can count on a store. Without one,
 * nothing is drawn.
 */
export const DownloadsList = observer(function DownloadsList({ tabId }: { tabId: string }) {
  const { downloads } = runtime.browser;
  return downloads && <DownloadsPage tabId={tabId} downloads={downloads} />;
});

interface DownloadsPageProps {
  tabId: string;
  downloads: BrowserDownloadsStore;
}

/**
 * Holds the chosen download here and not in its row, because GroupedRows drops rows that scroll
 * out of view and the open dialog would go with them.
 */
const DownloadsPage = observer(function DownloadsPage({ tabId, downloads }: DownloadsPageProps) {
  const scroller = useRef<HTMLDivElement>(null);
  /** For which a place in the space is being chosen. */
  const [placed, setPlaced] = useState<BrowserDownload | null>(null);
  // Until `isReady`, neither rows nor an empty text are drawn, so "No downloads yet." doesn't
  // flash up before the list is known. An empty list under a search says "No results found."
  // instead.
  const { flatItems, hasCompleted, isReady, searchQuery } = downloads;

  // The toast comes after the await, so it isn't shown if the clearing fails.
  const clearCompleted = async () => {
    await downloads.clearCompleted();
    runtime.toast.success(t`Completed downloads cleared`);
  };
  const buttons = (
    <>
      <OutlineButton onClick={() => void downloads.openDownloadsFolder()}>
        {t`Open downloads folder`}
      </OutlineButton>
      {hasCompleted && (
        <PassingButton onClick={() => void clearCompleted()}>{t`Clear completed`}</PassingButton>
      )}
    </>
  );
  return (
    <ListPage
      tabId={tabId}
      title={t`Downloads`}
      buttons={buttons}
      searchHint={t`Search downloads…`}
      store={downloads}
    >
      {isReady && flatItems.length === 0 && (
        <EmptyList>{searchQuery ? t`No results found.` : t`No downloads yet.`}</EmptyList>
      )}
      {isReady && flatItems.length > 0 && (
        <GroupedRows ref={scroller} items={flatItems} rowHeight={rowHeight}>
          {({ key, dl }) => (
            <BrowserDownloadRow key={key} download={dl} store={downloads} onPlace={setPlaced} />
          )}
        </GroupedRows>
      )}
      {placed && <SaveToSpace download={placed} onClose={() => setPlaced(null)} />}
    </ListPage>
  );
});

interface DownloadRowProps {
  download: BrowserDownload;
  store: BrowserDownloadsStore;
  onPlace(download: BrowserDownload): void;
}

/**
 * Not an observer: it draws the download that it is handed and is drawn anew when GroupedRows is.
 * A change in the store reaches it through the page above.
 */
function BrowserDownloadRow({ download, store, onPlace }: DownloadRowProps) {
  const { canOpen, filename, id, state, url } = download;
  // Feeds both the width of the bar and the value told to screen readers, so they can't disagree.
  // It is used just while the download is in progress.
  const percent = percentOf(download);
  return (
    <DownloadRowFrame role="group" aria-label={filename}>
      <StateGlyph data-state={state}>
        {state === "completed" && <CheckCircleIcon size={20} weight="fill" />}
        {state === "in_progress" && <ArrowCircleDownIcon size={20} weight="fill" />}
        {(state === "cancelled" || state === "interrupted") && <XCircleIcon size={20} />}
      </StateGlyph>
      <ListRowText>
        <RowTitle>
          <NameButton
            type="button"
            disabled={!canOpen}
            onClick={() => void store.handleOpenDownload(id)}
          >
            {filename}
          </NameButton>
        </RowTitle>
        <Tooltip content={url} side="bottom" align="start">
          <RowSubtitle>{downloadStatus(download)}</RowSubtitle>
        </Tooltip>
        {state === "in_progress" && (
          <Track role="progressbar" aria-label={filename} aria-valuenow={percent}>
            <div style={{ width: `${percent}%` }} />
          </Track>
        )}
      </ListRowText>
      <DownloadButtons download={download} store={store} onPlace={onPlace} />
    </DownloadRowFrame>
  );
}

/**
 * Chooses the buttons by state. A completed download on this computer that is saved nowhere yet
 * gets "Save to space", "Save" and the cross. Once it is saved to both, "Show" and the cross
 * remain, and "Show" needs a known file path. While it is in progress, the cross stands alone.
 */
function DownloadButtons({ download, store, onPlace }: DownloadRowProps) {
  const { computerFilePath, id, isLocalComputer, savedToComputer, savedToSpace, state } = download;
  // Saving to the device and showing the file make sense just for a finished file on this very
  // computer. Saving to the space asks for completion alone.
  const isHere = state === "completed" && isLocalComputer;
  const isRunning = state === "in_progress";
  const endLabel = isRunning ? t`Cancel` : t`Remove from download history`;
  const endButton = useRef<HTMLButtonElement>(null);
  // Of all buttons of a row, it alone has no text.
  useFocusNeighbor(endButton, "button[aria-label]");
  // One button has two meanings: it cancels a running download and removes any other from the
  // list. `endLabel` is chosen by the same flag, so the tooltip and the action change together.
  const end = () => (isRunning ? store.cancelDownload(id) : store.handleRemoveDownload(id));
  return (
    <RowButtons>
      {state === "completed" && !savedToSpace && (
        <OutlineButton
          $size="sm"
          onClick={() => onPlace(download)}
        >{t`Save to space`}</OutlineButton>
      )}
      {isHere && !savedToComputer && (
        <Tooltip content={t`Save to device`}>
          <OutlineButton $size="sm" onClick={() => void store.handleSaveToDevice(id)}>
            {t`Save`}
          </OutlineButton>
        </Tooltip>
      )}
      {isHere && savedToComputer && computerFilePath && (
        <Tooltip content={t`Show in folder`}>
          <OutlineButton $size="sm" onClick={() => void store.revealFile(computerFilePath)}>
            {t`Show`}
          </OutlineButton>
        </Tooltip>
      )}
      <Tooltip content={endLabel}>
        <IconButton
          ref={endButton}
          $variant="plain"
          $size="sm"
          aria-label={endLabel}
          onClick={() => void end()}
        >
          <XIcon size={14} />
        </IconButton>
      </Tooltip>
    </RowButtons>
  );
}
