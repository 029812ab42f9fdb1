import { computed } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import { CloudBrowsers } from "../browsers/cloud-browsers.ts";
import { ComputerCard } from "../card/computer-card.ts";
import { PanelActions } from "./actions/panel-actions.ts";
import { AppLifecycle } from "./app-lifecycle.ts";
import { ComputerRecord } from "./computer-record.ts";
import { FileTrackingPrompt } from "./file-tracking-prompt.ts";
import { PanelRows } from "./panel-rows.ts";
import { PanelView } from "./panel-view.ts";

/** All that only pages about computers need. There is one for the life of the page, from `computerSettings.openPanel`. */
export class ComputerPanel {
  readonly rows: PanelRows;
  readonly view = new PanelView();
  readonly actions: PanelActions;
  readonly appLifecycle: AppLifecycle;
  readonly fileTracking: FileTrackingPrompt;
  readonly cloudBrowsers = new CloudBrowsers(this);
  private readonly records = new Map<string, ComputerRecord>();
  /** Cards as they were last listed, to be used again. */
  private listed: ReadonlyMap<string, ComputerCard> = new Map();

  constructor(readonly runtime: AppRuntime) {
    this.rows = new PanelRows(runtime);
    this.actions = new PanelActions(runtime, this);
    this.appLifecycle = new AppLifecycle(runtime);
    this.fileTracking = new FileTrackingPrompt(runtime, this);
  }

  close() {
    this.fileTracking.closePrompt();
    this.appLifecycle.close();
    for (const record of this.records.values()) record.close();
    this.rows.close();
  }

  /** Each is the same object for as long as its computer is one of the space. */
  @computed get cards(): readonly ComputerCard[] {
    const { listed } = this;
    const { entries } = this.runtime.computerSettings;
    const cards = entries.map((entry) => listed.get(entry.id) ?? new ComputerCard(entry, this));
    this.listed = new Map(cards.map((card) => [card.id, card]));
    return cards;
  }

  card(computerId: string): ComputerCard | undefined {
    return this.cards.find(({ id }) => id === computerId);
  }

  /** What the page keeps for a computer beside its rows. */
  recordOf(computerId: string): ComputerRecord {
    const known = this.records.get(computerId);
    if (known) return known;
    const record = new ComputerRecord(computerId, this.runtime);
    this.records.set(computerId, record);
    return record;
  }
}
