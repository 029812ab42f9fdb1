/*
 * Shows the browser settings panels against made-up stores instead of a real browser. One set of
 * MobX stores is built when the module loads and handed to the panels through
 * BrowserSettingsContext. Actions in the panels either change these observables, which redraws
 * observing panels, or write a line to the gallery's log.
 */
import { observable, runInAction } from "mobx";
import styled from "styled-components";
import type {
  BrowserSettingsStores,
  VisitedPage,
} from "#shared/runtime/browser/browser-settings-stores.ts";
import type { HistoryAction } from "#shared/runtime/browser/history/browser-history-store.ts";
import {
  type HistoryRange,
  historyClearRange,
} from "#shared/runtime/browser/history/history-ranges.ts";
import { AdblockSettings } from "../../main/settings/browser/adblock-settings.tsx";
import { BrowserHistorySettings } from "../../main/settings/browser/browser-history-settings.tsx";
import { BrowserImportSettings } from "../../main/settings/browser/browser-import-settings.tsx";
import { BrowserSettingsContext } from "../../main/settings/browser/browser-settings-context.ts";
import { DefaultBrowserSettings } from "../../main/settings/browser/default-browser-settings.tsx";
import { PasswordAutofillSettings } from "../../main/settings/browser/password-autofill-settings.tsx";
import { runtime } from "../../runtime.ts";
import { gallery } from "../gallery-state.ts";
import { type GallerySection, Sample } from "../section.tsx";

const Column = styled.div`
  display: grid;
  grid-template-columns: minmax(0, 1fr);
  gap: 64px;
  width: 600px;
`;

const pages = [
  {
    id: "trains",
    url: "https://www.trains.test/timetable?from=north&to=south",
    title: "Timetables",
  },
  { id: "weather", url: "https://www.weather.test/tomorrow", title: "" },
  { id: "note", url: "notes", title: null },
];

/** As of a desktop program with an embedded browser. The log tells what would happen. */
function sampleStores(): BrowserSettingsStores {
  const tell = (line: string) => gallery.writeLine(line);
  // The cast on isDefault widens its type; without it TypeScript would take the field as plain
  // null and refuse the later assignment of true. Starting at null gives the panel the state in
  // which the answer is not known yet, and requestDefault then moves it to true.
  const defaultBrowser = observable({
    isAvailable: true,
    isDefault: null as boolean | null,
    async requestDefault() {
      runInAction(() => (defaultBrowser.isDefault = true));
    },
  });
  const browserHistory = observable({
    recentUrls: pages,
    totalUrlCount: 42,
    // Only "remove" changes the store; any other action is just logged with its address. The total
    // is counted apart from the list: it starts at 42 with three rows, so removing one leaves two
    // rows and a total of 41.
    async handleRowAction(action: HistoryAction, { id, url }: VisitedPage) {
      if (action !== "remove") return tell(`${action}: ${url}`);
      runInAction(() => {
        browserHistory.recentUrls = browserHistory.recentUrls.filter((page) => page.id !== id);
        browserHistory.totalUrlCount--;
      });
    },
    async handleClearHistory(range: HistoryRange) {
      const { from, to } = historyClearRange(range, Date.now());
      // A bound that is missing or zero passes through unformatted. The next line depends on the
      // same test: without a starting time, the log speaks of clearing everything and leaves the
      // moments out.
      const moments = [from, to].map((time) => time && new Date(time).toLocaleString());
      tell(from ? `clear history: ${moments.join(" to ")}` : "clear all history");
      runtime.toast.success("History cleared");
    },
  });
  const adblock = observable({
    enabled: true,
    toggle: () => runInAction(() => (adblock.enabled = !adblock.enabled)),
  });
  const passwordFill = observable({
    enabled: false,
    toggleEnabled: () => runInAction(() => (passwordFill.enabled = !passwordFill.enabled)),
  });
  return {
    passwordFill,
    browser: { adblock },
    browserHistory,
    defaultBrowser,
    browserImport: { open: () => tell("import from another browser") },
    panes: { navigation: { openResource: ({ config }) => tell(`open tab: ${config.type}`) } },
    canOpenTab: () => true,
  };
}

/**
 * Made once per module load and not inside Content, so removed rows and flipped switches survive
 * when the section is unmounted and shown again.
 */
const stores = sampleStores();

function Content() {
  return (
    <Sample name="Settings">
      <BrowserSettingsContext value={stores}>
        <Column>
          <DefaultBrowserSettings />
          <PasswordAutofillSettings />
          <AdblockSettings />
          <BrowserHistorySettings />
          <BrowserImportSettings />
        </Column>
      </BrowserSettingsContext>
    </Sample>
  );
}

export const section: GallerySection = { title: "Browser", Content };
