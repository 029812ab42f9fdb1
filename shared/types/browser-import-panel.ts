import type { BrowserImportDataType } from "./browser-import.ts";

// What the dialog "Import browser data" shows and reports. Plain data: it crosses to the page that draws panels.

/** "detecting" also stands for a scan. */
export type BrowserImportPhase = "idle" | "detecting" | "preview" | "importing" | "done" | "error";

interface Option {
  value: string;
  label: string;
}

export interface BrowserImportResult {
  type: BrowserImportDataType;
  label: string;
  /** Null for a type without counts. */
  imported: number | null;
  failed: boolean;
  /** Why it has failed, or what is missing. */
  reason?: string;
}

export type BrowserImportPanelProps = {
  phase: BrowserImportPhase;
  error: string | null;
  canScan: boolean;
  canImport: boolean;
  previewTotal: number;
  browserOptions: readonly Option[];
  selectedBrowserId: string | null;
  selectedBrowserName: string | null;
  profileOptions: readonly Option[];
  selectedProfile: string | null;
  enabledDataTypes: readonly BrowserImportDataType[];
  /** None before a scan. */
  previewCounts: Partial<Record<BrowserImportDataType, number>>;
  /** Why a scan has found nothing of a type, or not all. */
  previewFailures: Partial<Record<BrowserImportDataType, string>>;
  /** Who else will be able to use the passwords. */
  sharedWith: string | null;
  showMasterPw: boolean;
  masterPassword: string | null;
  showCsvPicker: boolean;
  passwordsCsvPath: string | null;
  /** None before an import has ended. */
  importResults: readonly BrowserImportResult[];
};

export type BrowserImportAction =
  | { type: "close" | "detect" | "scan" | "import" | "reset" | "choose-csv" }
  | { type: "select-browser" | "select-profile" | "set-master-password"; value: string }
  | { type: "toggle-data-type"; value: BrowserImportDataType };
