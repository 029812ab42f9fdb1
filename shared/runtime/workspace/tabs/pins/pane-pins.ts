import { action, observableRef } from "mobx";
import { attempt } from "../../../../attempt.ts";
import { listOf, recordOf, textOf } from "../../../../json.ts";
import { moved } from "../../../../moved.ts";
import type { TabConfig } from "../../../../types/tab-config.ts";
import type { ThreadTab } from "../../../conversation/thread/tab/thread-tab.ts";
import { readJson } from "../../../ground/storage/read-json.ts";
import type { RuntimeStorage } from "../../../ground/storage/runtime-storage.ts";
import { Timer } from "../../../ground/stores/timer.ts";
import { isIncognitoPage } from "../config/stored-config.ts";
import { parseStoredTabConfig } from "../config/tab-config-schemas.ts";
import type { PinnedItem } from "./pinned-item.ts";

const writeDelayMs = 100;

/** Only the window in which it was pinned knows of it. */
const isIncognito = ({ config }: PinnedItem<{ type: string }>) => isIncognitoPage(config);

/** The pins of one pane, stored for each user and space. */
export class PanePins<Config extends { type: string } = TabConfig> {
  @observableRef accessor pinnedItems: readonly PinnedItem<Config>[] = [];
  /** By pin: a tab without content, which knows title and activity of a thread that is not open. */
  readonly pinnedShells = new Map<string, ThreadTab>();

  /** Null while the pins belong to nobody; nothing is written then. */
  private scope: string | null = null;
  private hasUnwrittenChange = false;
  private readonly write = new Timer();

  constructor(
    private readonly storage: RuntimeStorage,
    private readonly paneId: string,
  ) {}

  close() {
    this.switchToScope(null);
  }

  storageKey(scope: string): string {
    return `pane-pins:${scope}:${this.paneId}`;
  }

  @action switchToScope(scope: string | null) {
    this.flush();
    this.scope = scope;
    this.pinnedShells.clear();
    this.pinnedItems = scope ? this.read(scope) : [];
  }

  /** Another window has written this key; the next write from here would else undo its change. */
  @action followStorage(key: string | null) {
    if (!this.scope || key !== this.storageKey(this.scope) || this.hasUnwrittenChange) return;
    const unwritten = this.pinnedItems.filter(isIncognito);
    this.pinnedItems = [...this.read(this.scope), ...unwritten];
  }

  /** Writes at once what still waits for its turn. */
  flush() {
    const { scope } = this;
    this.write.stop();
    if (scope && this.hasUnwrittenChange) {
      const items = this.pinnedItems.filter((pin) => !isIncognito(pin));
      this.storage.set(this.storageKey(scope), JSON.stringify({ items }));
    }
    this.hasUnwrittenChange = false;
  }

  add(pin: PinnedItem<Config>) {
    this.change([...this.pinnedItems, pin]);
  }

  unpin(pinId: string) {
    this.pinnedShells.delete(pinId);
    this.change(this.pinnedItems.filter(({ id }) => id !== pinId));
  }

  move(from: number, to: number) {
    this.change(moved(this.pinnedItems, from, to));
  }

  bindToTab(pinId: string, tabId: string) {
    this.change(this.pinnedItems.map((pin) => (pin.id === pinId ? { ...pin, tabId } : pin)));
  }

  /** For pins whose subjects lie somewhere else now; the others are answered as they are. */
  renew(renewed: (pin: PinnedItem<Config>) => PinnedItem<Config>) {
    const items = this.pinnedItems.map(renewed);
    if (items.some((pin, index) => pin !== this.pinnedItems[index])) this.change(items);
  }

  /** Of a scope that may be another than the open one. An entry that cannot be read costs no other. */
  read(scope: string): PinnedItem<Config>[] {
    return listOf(readJson(this.storage, this.storageKey(scope))?.items).flatMap((stored) => {
      const { id, config: storedConfig, title, tabId } = recordOf(stored);
      const config = attempt(() => this.parseConfig(storedConfig));
      if (!config || typeof id !== "string") return [];
      return { id, config, title: textOf(title) ?? "", tabId: textOf(tabId) };
    });
  }

  /** Throws for what no pin can stand for. */
  protected parseConfig(stored: unknown): Config {
    return parseStoredTabConfig(stored) as Config;
  }

  @action private change(items: readonly PinnedItem<Config>[]) {
    this.pinnedItems = items;
    this.hasUnwrittenChange = true;
    this.write.restart(writeDelayMs, () => this.flush());
  }
}
