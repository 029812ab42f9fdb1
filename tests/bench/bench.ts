import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { chromium } from "playwright-core";
import { findChromium } from "../helpers/chromium.ts";
import { startService } from "../helpers/service-process.ts";
import { measureAccounts } from "./accounts.ts";
import { measureAdBlocker } from "./ad-blocker.ts";
import { measureAddressField } from "./address-field.ts";
import { measureAgentPage } from "./agent-page.ts";
import { measureToolPolicies } from "./ai-safety.ts";
import { measureAmbientWindow } from "./ambient.ts";
import { measureAppFiles } from "./app-files.ts";
import { measureAppLog } from "./app-log.ts";
import { measureAppReleases } from "./app-releases.ts";
import { measureAppTab } from "./app-tab.ts";
import { measureAppViews } from "./app-views.ts";
import { measureAutomationForm, measureAutomations } from "./automations.ts";
import { measureBookmarksBar } from "./bookmarks-bar.ts";
import { measureBrowserHistory } from "./browser-history.ts";
import { measureBrowserImport } from "./browser-import.ts";
import { measureCatchingUp } from "./catching-up.ts";
import { measureChanges } from "./changes.ts";
import { measureCodeEditor } from "./code-editor.ts";
import { measureCommitDialog } from "./commit-dialog.ts";
import { measureComposerControls } from "./composer-controls.ts";
import { measureComputerFiles } from "./computer-files.ts";
import { measureComputerPages } from "./computer-pages.ts";
import { measureControls } from "./controls.ts";
import { measureCustomize } from "./customize.ts";
import { measureDatabases } from "./databases.ts";
import { measureDefaultBrowser } from "./default-browser.ts";
import { measureDesktopHost } from "./desktop-host.ts";
import { measureDesktopStart } from "./desktop-start.ts";
import { measureDeveloperMenu } from "./dev-tools.ts";
import { measureDocuments } from "./documents.ts";
import { measureDraggedTabs } from "./dragged-tabs.ts";
import { measureDrawnReply } from "./drawn-reply.ts";
import { measureDrive } from "./drive.ts";
import { measureDriveDragging } from "./drive-dragging.ts";
import { measureExtensionPopup } from "./extension-popup.ts";
import { measureExtensions } from "./extensions.ts";
import { measureFileEditor } from "./file-editor.ts";
import { measureFind } from "./find.ts";
import { measureFirstRows } from "./first-rows.ts";
import { measureFirstView } from "./first-view.ts";
import { measureFrames } from "./frames.ts";
import { measureGitStatus } from "./git-status.ts";
import { measureHistoryList } from "./history-list.ts";
import { measureKeptPictures } from "./kept-pictures.ts";
import { measureLanguages } from "./languages.ts";
import { measureLargeLog } from "./large-log.ts";
import { measureLiveQueries } from "./live-queries.ts";
import { measureLiveTurn } from "./live-turn.ts";
import { measureLocalFilm } from "./local-film.ts";
import { measureLongThread } from "./long-thread.ts";
import { measureMarkdown } from "./markdown.ts";
import { measureMenus } from "./menus.ts";
import { measureModelTurns } from "./model-turns.ts";
import { measureMovingScreen } from "./moving-screen.ts";
import { measurePageKeys } from "./page-keys.ts";
import { measurePageMenu } from "./page-menu.ts";
import { measurePageSnapshot } from "./page-snapshot.ts";
import { measurePalette } from "./palette.ts";
import { measurePanels } from "./panels.ts";
import { measurePasswords } from "./passwords.ts";
import { measurePreferences } from "./preferences.ts";
import { measurePreviewedPage } from "./previewed-page.ts";
import { measurePreviews } from "./previews.ts";
import { measurePushes } from "./pushes.ts";
import { measureRemoteChecks } from "./remote-checks.ts";
import { measureRestingPages } from "./resting-pages.ts";
import { measureDrawnSegments, measureRows } from "./rows.ts";
import { measureSavedWindows } from "./saved-windows.ts";
import { measureScroller } from "./scroller.ts";
import { measureSending } from "./sending.ts";
import { measureSentBodies } from "./sent-bodies.ts";
import { measureSettingsPage } from "./settings-page.ts";
import { measureSidebar } from "./sidebar.ts";
import { measureSpaceSettings } from "./space-settings.ts";
import { measureSpaces } from "./spaces.ts";
import { measureSupport } from "./support.ts";
import { measureSyncService } from "./sync-service.ts";
import { measureTabStrip } from "./tab-strip.ts";
import { measureTabSwitcher } from "./tab-switcher.ts";
import { measureTabs } from "./tabs.ts";
import { measureTerminals } from "./terminal.ts";
import { measureTests } from "./test-growth.ts";
import { measureChangesMemory, measureStreamingMemory } from "./thread-memory.ts";
import { measureTurns } from "./turns.ts";
import { measureTyping } from "./typing.ts";
import { measureUpdates } from "./updates.ts";
import { measureVault } from "./vault.ts";
import { measureWebPages } from "./web-pages.ts";
import { measureYear } from "./year.ts";

/** A measured value and the most that it may be. */
export interface Figure {
  name: string;
  value: number;
  limit: number;
  unit?: string;
}

const data = mkdtempSync(join(tmpdir(), "bench-"));
const service = await startService({ data });
const browser = await chromium.launch({ executablePath: findChromium() });

type Subjects = Record<string, () => Promise<Figure[]>>;

/** One at a time, since any other would slow it. */
const timed: Subjects = {
  "first-view": () => measureFirstView(browser, service.url),
  controls: () => measureControls(browser),
  preferences: () => measurePreferences(service.url),
  languages: () => measureLanguages(service.url),
  "composer-controls": () => measureComposerControls(service.url),
  menus: () => measureMenus(browser),
  "code-editor": () => measureCodeEditor(browser),
  "file-editor": () => measureFileEditor(service.url),
  changes: () => measureChanges(service.url),
  find: () => measureFind(service.url),
  palette: () => measurePalette(service.url),
  "live-queries": () => measureLiveQueries(service.url),
  "catching-up": () => measureCatchingUp(service.url),
  "first-rows": () => measureFirstRows(service.url),
  "sync-service": async () => measureSyncService(),
  databases: () => measureDatabases(),
  pushes: () => measurePushes(service.url),
  frames: () => measureFrames(),
  accounts: () => measureAccounts(service.url),
  turns: () => measureTurns(),
  "model-turns": () => measureModelTurns(),
  spaces: () => measureSpaces(service.url),
  "space-settings": () => measureSpaceSettings(service.url),
  "settings-page": () => measureSettingsPage(service.url),
  "live-turn": () => measureLiveTurn(service.url),
  sending: () => measureSending(service.url),
  typing: () => measureTyping(service.url),
  "long-thread": () => measureLongThread(service.url),
  rows: () => measureRows(browser),
  "drawn-segments": () => measureDrawnSegments(service.url),
  "drawn-reply": () => measureDrawnReply(service.url),
  markdown: () => measureMarkdown(browser),
  "previewed-page": () => measurePreviewedPage(browser),
  tabs: () => measureTabs(service.url),
  "dragged-tabs": () => measureDraggedTabs(service),
  "tab-strip": () => measureTabStrip(service.url),
  "tab-switcher": () => measureTabSwitcher(service),
  sidebar: () => measureSidebar(service.url),
  drive: () => measureDrive(service.url),
  "git-status": () => measureGitStatus(service),
  "computer-files": () => measureComputerFiles(service),
  customize: () => measureCustomize(),
  "app-tab": () => measureAppTab(service.url),
  "app-files": () => measureAppFiles(),
  "app-releases": () => measureAppReleases(service.url),
  "app-log": () => measureAppLog(service.url),
  "web-pages": () => measureWebPages(service),
  "extension-popup": () => measureExtensionPopup(service),
  "resting-pages": () => measureRestingPages(service),
  "page-keys": () => measurePageKeys(service),
  "default-browser": () => measureDefaultBrowser(service),
  "page-menu": () => measurePageMenu(service),
  "browser-history": () => measureBrowserHistory(service),
  "history-list": () => measureHistoryList(service),
  "browser-import": () => measureBrowserImport(service),
  "bookmarks-bar": () => measureBookmarksBar(service),
  "address-field": () => measureAddressField(service),
  "page-snapshot": () => measurePageSnapshot(service),
  "ad-blocker": () => measureAdBlocker(service),
  "sent-bodies": measureSentBodies,
  extensions: () => measureExtensions(service),
  panels: () => measurePanels(browser, service),
  passwords: () => measurePasswords(service),
  "agent-page": () => measureAgentPage(service.url),
  "ambient-window": () => measureAmbientWindow(),
  "ai-safety": () => measureToolPolicies(service.url),
  vault: () => measureVault(service.url),
  "dev-tools": () => measureDeveloperMenu(service.url),
  "moving-screen": () => measureMovingScreen(service.url),
  scroller: () => measureScroller(service.url),
  "desktop-host": () => measureDesktopHost(),
  "desktop-start": () => measureDesktopStart(service),
  "saved-windows": () => measureSavedWindows(service),
  updates: () => measureUpdates(service),
  terminal: () => measureTerminals(service),
  year: () => measureYear(),
  tests: () => measureTests(),
};

/** They count, or weigh memory, and so may take place beside each other. */
const counted: Subjects = {
  documents: () => measureDocuments(browser),
  previews: () => measurePreviews(service.url),
  support: () => measureSupport(browser, service.url),
  "drive-dragging": () => measureDriveDragging(service.url),
  "commit-dialog": () => measureCommitDialog(service.url),
  "computer-pages": () => measureComputerPages(service.url),
  "app-views": () => measureAppViews(service),
  automations: () => measureAutomations(browser),
  "automation-form": () => measureAutomationForm(service.url),
  "remote-checks": () => measureRemoteChecks(service.url),
  "large-log": () => measureLargeLog(service.url),
  "streaming-memory": () => measureStreamingMemory(service.url),
  "changes-memory": () => measureChangesMemory(service.url),
  "kept-pictures": () => measureKeptPictures(service),
  "local-film": () => measureLocalFilm(service),
};
const countedAtOnce = 4;
const longestSubjectMs = 600_000;

const subjects = { ...timed, ...counted };

/** The subjects named on the command line, else all. */
const chosen = process.argv.length > 2 ? process.argv.slice(2) : Object.keys(subjects);
const unknown = chosen.filter((name) => !subjects[name]);
try {
  if (unknown.length > 0) throw new Error(`Subjects: ${Object.keys(subjects).join(", ")}`);
  await measureNext(chosen.filter((name) => name in timed));
  const rest = chosen.filter((name) => name in counted);
  await Promise.all(Array.from({ length: countedAtOnce }, () => measureNext(rest)));
} finally {
  await browser.close();
  await service.stop();
  rmSync(data, { recursive: true });
}
// One that took too long may still be waiting for something.
process.exit();

/** Until none is left. A subject that fails says so, and the others go on. */
async function measureNext(names: string[]) {
  for (let name = names.shift(); name; name = names.shift()) {
    try {
      for (const figure of await measure(name)) print(figure);
    } catch (error) {
      process.exitCode = 1;
      console.error(`${name} failed: ${(error as Error).stack}`);
    }
  }
}

async function measure(name: string): Promise<Figure[]> {
  const given = new AbortController();
  const tooLong = wait(longestSubjectMs, null, { signal: given.signal }).then(() => {
    throw new Error("It takes too long.");
  });
  try {
    return (await Promise.race([subjects[name]?.(), tooLong])) ?? [];
  } finally {
    given.abort();
  }
}

function print({ name, value, limit, unit = "" }: Figure) {
  const isOver = value > limit;
  if (isOver) process.exitCode = 1;
  const shown = `${Number(value.toFixed(2))}${unit}`.padEnd(9);
  console.log(`${name.padEnd(52)} ${shown} limit ${limit}${unit}${isOver ? "  OVER" : ""}`);
}
