/*
 * Sample fields for background tabs, the list of downloads and the picker of a place to save in.
 * Rows are made from a few base objects by spreading and overriding, and the map groups them into
 * variants. Since a base brings its own id, a row that reuses it in the same list is given
 * another, which keeps the ids distinct.
 */
import { PanelContentKey } from "#shared/types/overlay.ts";
import type { BackgroundTabs } from "../../overlay/browser/background-tabs.tsx";
import type { DownloadRow, DownloadsPanel } from "../../overlay/browser/downloads-panel.tsx";
import type { SpacePathPicker } from "../../overlay/browser/space-path-picker.tsx";
import { panelSample } from "./panel-sample.ts";

/**
 * Finished means that the received bytes equal the total, here 1536 of 1536, or 1.5 KiB.
 */
const completed: DownloadRow = {
  id: "timetable",
  filename: "timetable.pdf",
  state: "completed",
  totalBytes: 1536,
  receivedBytes: 1536,
  savedToSpace: false,
  savedToComputer: false,
  isLocalComputer: true,
  canOpen: true,
};

/**
 * The power binds before the product, so the total is 3,145,728 bytes and 1,048,576 have arrived:
 * one third.
 */
const running: DownloadRow = {
  ...completed,
  id: "film",
  filename: "The opening of the new line, as filmed from the bridge.mp4",
  state: "in_progress",
  totalBytes: 3 * 2 ** 20,
  receivedBytes: 2 ** 20,
  canOpen: false,
};

const saved = { ...completed, savedToComputer: true };

/**
 * Defaults for a row at the top level. The picker takes a flat list, so depth carries the nesting,
 * and lineLevels has as many entries as the row is deep: none at 0, one at 1.
 */
const place = {
  path: "",
  depth: 0,
  lineLevels: [],
  hasChildren: false,
  isExpanded: false,
  disabled: false,
  holdsFiles: true,
};

/**
 * Both page rows reuse this and have to override kind, which the const assertion holds at
 * "terminal".
 */
const shell = {
  resourceId: "shell",
  kind: "terminal",
  title: "Office · bash",
  subtitle: "Terminal",
  url: null,
  favicon: null,
} as const;

/**
 * The second running download has a total of 0 with bytes already received, the case where no
 * share can be worked out. Cancelled and interrupted rows keep the one third they had reached. In
 * the picker, Trips and Maps come right after Files because they are its children: it is expanded
 * and they are at depth 1. Work has children too but is closed, so none of them are listed.
 */
export const downloadPanels = {
  [PanelContentKey.BackgroundTabs]: panelSample<typeof BackgroundTabs>(
    { kind: "popover", align: "end" },
    {
      one: { resources: [shell] },
      several: {
        resources: [
          shell,
          {
            ...shell,
            resourceId: "page",
            kind: "browser",
            title: "When the buses of this line leave on Sundays and holidays",
            subtitle: "https://one.example/timetable",
            url: "https://one.example/timetable",
          },
          { ...shell, resourceId: "empty", kind: "browser", title: "", subtitle: "" },
        ],
      },
    },
  ),
  [PanelContentKey.DownloadsPanel]: panelSample<typeof DownloadsPanel>(
    { kind: "popover", align: "end" },
    {
      "on the way": {
        downloads: [running, { ...running, id: "?", filename: "unknown.bin", totalBytes: 0 }],
      },
      "each outcome": {
        downloads: [
          completed,
          { ...saved, id: "a", savedToSpace: true },
          { ...saved, id: "b", isLocalComputer: false, canOpen: false },
          { ...running, id: "c", state: "cancelled" },
          { ...running, id: "d", state: "interrupted" },
        ],
      },
      empty: { downloads: [] },
    },
  ),
  [PanelContentKey.SpacePathPicker]: panelSample<typeof SpacePathPicker>(
    { kind: "modal", maxWidth: 620, surface: "glass" },
    {
      places: {
        title: "Choose destination",
        message: "Choose where to save timetable.pdf.",
        confirmLabel: "Save",
        selectedLocationId: "trips",
        locations: [
          {
            ...place,
            id: "work",
            name: "Work",
            kind: "folder",
            holdsFiles: false,
            hasChildren: true,
          },
          { ...place, id: "app", name: "Bus finder", kind: "app", disabled: true },
          {
            ...place,
            id: "files",
            name: "Files",
            kind: "storage",
            hasChildren: true,
            isExpanded: true,
          },
          { ...place, id: "trips", name: "Trips", kind: "folder", depth: 1, lineLevels: [false] },
          { ...place, id: "maps", name: "Maps", kind: "folder", depth: 1, lineLevels: [true] },
        ],
      },
      "with a name, and a reason": {
        showNameField: true,
        name: "timetable.pdf",
        error: "Could not save to space (503)",
        locations: [],
      },
    },
  ),
};
