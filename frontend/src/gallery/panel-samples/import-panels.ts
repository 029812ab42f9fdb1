/*
 * Sample fields for importing from another browser, built as a chain that follows the steps of the
 * dialog. Nothing is known at first, then browsers are found, one is chosen with a profile, and
 * its data is scanned. A stage spreads the one before it, so a change to an early stage carries
 * into the later ones. The variants in the map branch off from the stage they belong to.
 */
import { browserImportDataTypes } from "#shared/types/browser-import.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import type { BrowserImport } from "../../overlay/browser/browser-import.tsx";
import { panelSample } from "./panel-sample.ts";

/**
 * The whole list of data types is enabled from the start, and no later stage narrows it.
 */
const nothing = {
  phase: "detecting",
  error: null,
  canScan: false,
  canImport: false,
  previewTotal: 0,
  browserOptions: [],
  selectedBrowserId: null,
  selectedBrowserName: null,
  profileOptions: [],
  selectedProfile: null,
  enabledDataTypes: browserImportDataTypes,
  previewCounts: {},
  previewFailures: {},
  sharedWith: null,
  showMasterPw: false,
  masterPassword: null,
  showCsvPicker: false,
  passwordsCsvPath: null,
  importResults: [],
} as const;

const found = {
  ...nothing,
  phase: "idle",
  browserOptions: [
    { value: "old", label: "The old browser" },
    { value: "other", label: "Another one" },
  ],
} as const;

/**
 * The selected browser and profile repeat values from the option lists, "old" and "Home", and must
 * match them.
 */
const chosen = {
  ...found,
  canScan: true,
  selectedBrowserId: "old",
  selectedBrowserName: "The old browser",
  profileOptions: [
    { value: "Home", label: "Home" },
    { value: "Work", label: "Work" },
  ],
  selectedProfile: "Home",
};

/**
 * The total is the sum of the counts: 310 bookmarks and 25,000 history entries make 25,310.
 * Passwords count 0 and have a failure, which tells unreadable from empty.
 */
const scanned = {
  ...chosen,
  sharedWith: "All members of Home can use and read these.",
  phase: "preview",
  canImport: true,
  previewTotal: 25_310,
  previewCounts: {
    bookmarks: 310,
    history: 25_000,
    downloads: 0,
    tabs: 0,
    cookies: 0,
    passwords: 0,
  },
  previewFailures: { passwords: "The key ring of this device did not give the key." },
} as const;

/**
 * Scanning goes back to the phase "detecting", but with a browser already chosen. Done starts from
 * the chosen stage, so the preview numbers are gone. Its passwords row has a reason without having
 * failed: 120 came in and 3 did not.
 */
export const importPanels = {
  [PanelContentKey.BrowserImport]: panelSample<typeof BrowserImport>(
    { kind: "modal", maxWidth: 520 },
    {
      detecting: nothing,
      "none found": { ...nothing, phase: "error", error: "No browsers detected on this device" },
      "nothing chosen": found,
      "master password": { ...chosen, profileOptions: [], showMasterPw: true },
      "passwords file": {
        ...chosen,
        showCsvPicker: true,
        passwordsCsvPath: "/home/ada/logins.csv",
      },
      scanning: { ...chosen, phase: "detecting" },
      scanned,
      importing: { ...scanned, phase: "importing", canImport: false },
      done: {
        ...chosen,
        phase: "done",
        importResults: [
          { type: "bookmarks", label: "Bookmarks", imported: 310, failed: false },
          {
            type: "history",
            label: "History",
            imported: 0,
            failed: true,
            reason: "The file is damaged.",
          },
          { type: "downloads", label: "Downloads", imported: 0, failed: false },
          { type: "tabs", label: "Open tabs", imported: 12, failed: false },
          {
            type: "passwords",
            label: "Passwords",
            imported: 120,
            failed: false,
            reason: "3 of the passwords can't be read.",
          },
        ],
      },
    },
  ),
};
