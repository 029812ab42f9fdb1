/*
 * Shows a tab's downloads as a toolbar button with a count, opens a panel from it and carries out
 * what is pressed there. The tab holds the list and whether the panel is open. Rows go to the
 * panel as plain data, and an action about one of them comes back with the id of its download.
 * Saving to the space takes a dialog of its own, whose download is kept in the outer component, so
 * that it stays even when the button is no longer drawn.
 */
import { t } from "@lingui/core/macro";
import { DownloadSimpleIcon } from "@phosphor-icons/react/DownloadSimple";
import { observer } from "mobx-react-lite";
import { useRef, useState } from "react";
import type { BrowserDownload } from "#shared/runtime/browser/downloads/browser-download.ts";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { CountMark } from "../../../components/button/count-mark.tsx";
import { onDemand } from "../../../components/on-demand.tsx";
import { OverlayPopoverTrigger } from "../../../components/popover/overlay-popover-trigger.tsx";
import { useFocusNeighbor } from "../../../components/use-focus-neighbor.ts";
import type { DownloadRow, DownloadsAction } from "../../../overlay/browser/downloads-panel.tsx";
import { runtime } from "../../../runtime.ts";
import { ToolbarButton } from "./toolbar-button.tsx";

/**
 * Imported dynamically, so that the dialog's code can stay out of what the toolbar loads first.
 */
const SaveToSpace = onDemand(async () => (await import("./save-to-space.tsx")).SaveToSpace);

/** Leads to what the tab has saved, as long as something of it is on its way or belongs nowhere yet. */
export const DownloadIndicator = observer(function DownloadIndicator({ tab }: { tab: BrowserTab }) {
  /** For which a place in the space is being chosen. */
  const [placed, setPlaced] = useState<BrowserDownload | null>(null);
  const isOpen = tab.downloadsPanelOpen;
  return (
    <>
      {/* What becomes of the last one is still to be seen. */}
      {(tab.hasDownloadActivity || isOpen) && <PanelButton tab={tab} onPlace={setPlaced} />}
      {placed && <SaveToSpace download={placed} onClose={() => setPlaced(null)} />}
    </>
  );
});

interface PanelButtonProps {
  tab: BrowserTab;
  onPlace(download: BrowserDownload): void;
}

const PanelButton = observer(function PanelButton({ tab, onPlace }: PanelButtonProps) {
  const { downloads, downloadsPanelOpen } = tab;
  const button = useRef<HTMLButtonElement>(null);
  useFocusNeighbor(button);
  // With three downloads of which two are in progress, the mark gets 2 and the icon is bold. At 0
  // the icon is regular.
  const running = downloads.filter(({ state }) => state === "in_progress").length;

  const act = (action: DownloadsAction) => {
    const store = runtime.browser.downloads;
    // Comes before the lookup, because this action concerns the whole list and names no download.
    if (action.type === "clearCompleted") return void tab.clearDownloads();
    // The id is looked up in the list as last drawn. A row that has no download there, or a
    // missing store, ends the action without effect.
    const download = downloads.find(({ id }) => id === action.downloadId);
    if (!store || !download) return;
    const { computerFilePath, id } = download;
    if (action.type === "open") void store.handleOpenDownload(id);
    else if (action.type === "cancel") void store.cancelDownload(id);
    else if (action.type === "saveToDevice") void store.handleSaveToDevice(id);
    else if (action.type === "reveal" && computerFilePath) void store.revealFile(computerFilePath);
    else if (action.type === "saveToDrive") {
      // The panel closes before the dialog is asked for. Closing may take this button away, which
      // is why the choice is handed to the parent instead of being kept here.
      tab.closeDownloadsPanel();
      onPlace(download);
    }
  };

  return (
    <OverlayPopoverTrigger
      align="end"
      // The system's dialog for a file takes the keyboard meanwhile.
      dismissOnFocusOutside={false}
      open={downloadsPanelOpen}
      onOpenChange={(isOpen) => (isOpen ? tab.openDownloadsPanel() : tab.closeDownloadsPanel())}
      contentKey={PanelContentKey.DownloadsPanel}
      contentProps={downloadsPanelOpen ? { downloads: downloads.map(panelRow) } : undefined}
      onAction={(action) => act(action as DownloadsAction)}
    >
      <ToolbarButton ref={button} label={t`Downloads`} data-browser-control="downloads">
        <CountMark count={running}>
          <DownloadSimpleIcon size={16} weight={running > 0 ? "bold" : "regular"} />
        </CountMark>
      </ToolbarButton>
    </OverlayPopoverTrigger>
  );
});

/**
 * Copies the fields by name, so the panel gets a plain object and not the download itself. It runs
 * within the button's render, so observable fields read here redraw an open panel.
 */
function panelRow(download: BrowserDownload): DownloadRow {
  const { id, filename, state, totalBytes, receivedBytes } = download;
  const { savedToSpace, savedToComputer, isLocalComputer, canOpen } = download;
  const places = { savedToSpace, savedToComputer, isLocalComputer, canOpen };
  return { id, filename, state, totalBytes, receivedBytes, ...places };
}
