import { translate } from "../../../locale/i18n.ts";
import { browserImportDataTypes } from "../../../types/browser-import.ts";
import type { BrowserImportPanelProps } from "../../../types/browser-import-panel.ts";
import { sharedWith } from "../passwords/shared-with.ts";
import type { BrowserImportStore } from "./browser-import-store.ts";
import { dataTypeTexts } from "./data-type-texts.ts";
import { countsOf, failureIn, importedIn } from "./import-counts.ts";

/** The import as its panel shows it. */
export function importPanelProps(store: BrowserImportStore): BrowserImportPanelProps {
  const { enabledDataTypes, importCounts, importProgress, preview, selectedBrowser } = store;
  const { phase, error, canScan, canImport, previewTotal } = store;
  const hasPasswords = enabledDataTypes.has("passwords");
  const chosen = browserImportDataTypes.filter((type) => enabledDataTypes.has(type));
  const found = preview
    ? chosen.map((type) => ({ type, counts: countsOf(type, preview.counts) }))
    : [];
  return {
    phase,
    error,
    canScan,
    canImport,
    previewTotal,
    browserOptions: store.detectedBrowsers.map(({ id, displayName }) => ({
      value: id,
      label: displayName,
    })),
    selectedBrowserId: store.selectedBrowserId,
    selectedBrowserName: selectedBrowser?.displayName ?? null,
    profileOptions: (selectedBrowser?.profiles ?? []).map((name) => ({ value: name, label: name })),
    selectedProfile: store.selectedProfile,
    enabledDataTypes: [...enabledDataTypes],
    previewCounts: Object.fromEntries(found.map(({ type, counts }) => [type, importedIn(counts)])),
    previewFailures: Object.fromEntries(
      found.flatMap(({ type, counts }) => {
        const reason = failureIn(counts);
        return reason ? [[type, reason]] : [];
      }),
    ),
    sharedWith: sharedWith(store.runtime),
    showMasterPw: selectedBrowser?.engine === "firefox" && hasPasswords,
    masterPassword: store.masterPassword,
    showCsvPicker: selectedBrowser?.engine === "safari" && hasPasswords,
    passwordsCsvPath: store.passwordsCsvPath,
    importResults: importCounts
      ? chosen.map((type) => {
          const counts = countsOf(type, importCounts);
          return {
            type,
            label: translate(dataTypeTexts[type].title),
            imported: counts.length > 0 ? importedIn(counts) : null,
            failed: importProgress.get(type) === "error",
            reason: failureIn(counts),
          };
        })
      : [],
  };
}
