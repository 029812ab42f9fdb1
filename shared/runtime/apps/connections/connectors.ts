import { action, computed, observable } from "mobx";
import { foldLetters } from "../../../fold-letters.ts";
import { grouped } from "../../../grouped.ts";
import { compareTexts } from "../../../locale/lists.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { narrowed } from "../../ground/stores/narrowed.ts";
import { catalogOf } from "../catalog/app-catalog.ts";
import type { AppCatalogEntry } from "../catalog/catalog-entry.ts";
import { AccountRemovals } from "./account-removals.ts";
import { categoryTitle } from "./category-titles.ts";
import { ConnectionAttempts } from "./connection-attempts.ts";
import { ConnectorItem } from "./connector-item.ts";
import { CredentialsForm } from "./credentials-form.ts";

export interface ConnectorSection {
  key: string;
  title: string;
  /** The connectors that it shows so far. */
  items: readonly ConnectorItem[];
  hasMore: boolean;
}

/** All that only views of connectors need. There is one for the life of the page, from `connectorsOf`. */
export class Connectors {
  private static readonly recommendedLimit = 8;
  /** How many of a category show at first, and how many more with each press. */
  private static readonly categoryStep = 4;

  readonly attempts: ConnectionAttempts;
  readonly credentials: CredentialsForm;
  readonly removals: AccountRemovals;
  private readonly categoryLimits = observable.map<string, number>();
  /** An item stays the same object while its entry does, so that a changed account draws one card. */
  private readonly known = new WeakMap<AppCatalogEntry, ConnectorItem>();

  constructor(readonly runtime: AppRuntime) {
    this.attempts = new ConnectionAttempts(this);
    this.credentials = new CredentialsForm(this);
    this.removals = new AccountRemovals(runtime, this.attempts);
  }

  @computed get items(): readonly ConnectorItem[] {
    return catalogOf(this.runtime)
      .rows.filter(({ isConnector }) => isConnector)
      .map((entry) => this.itemOf(entry));
  }

  get selectedItem(): ConnectorItem | null {
    return this.find(this.runtime.connections.selectedIntegrationId);
  }

  /** What the search finds; everything without one. */
  @computed get visibleItems(): readonly ConnectorItem[] {
    const wanted = foldLetters(this.runtime.connections.searchQuery.trim());
    if (!wanted) return this.items;
    return this.items.filter(({ searchText }) => searchText.includes(wanted));
  }

  @computed get installedItems(): readonly ConnectorItem[] {
    return this.items.filter(({ installed }) => installed);
  }

  @computed get recommendedItems(): readonly ConnectorItem[] {
    const offered = this.offeredItems.filter(({ isComingSoon }) => !isComingSoon);
    const isPopular = ({ categories }: ConnectorItem) => categories.includes("popular");
    const others = offered.filter((item) => !isPopular(item));
    return [...offered.filter(isPopular), ...others].slice(0, Connectors.recommendedLimit);
  }

  /** The largest category comes first. */
  @computed get categorySections(): readonly ConnectorSection[] {
    const placed = this.offeredItems.flatMap((item) => {
      const categories = item.categories.filter((category) => category !== "popular");
      return (categories.length > 0 ? categories : ["other"]).map((key) => ({ key, item }));
    });
    return [...grouped(placed, ({ key }) => key)]
      .sort(([a, ofA], [b, ofB]) => ofB.length - ofA.length || compareTexts(a, b))
      .map(([key, members]) => {
        const limit = this.limitOf(key);
        const items = members.slice(0, limit).map(({ item }) => item);
        return { key, title: categoryTitle(key), items, hasMore: members.length > limit };
      });
  }

  find(connectorId: string | null): ConnectorItem | null {
    return (connectorId && this.items.find(({ id }) => id === connectorId)) || null;
  }

  @action showMoreCategory(key: string) {
    this.categoryLimits.set(key, this.limitOf(key) + Connectors.categoryStep);
  }

  /** What the button of a connector does. */
  runPrimaryAction(connectorId: string) {
    switch (this.find(connectorId)?.action) {
      case "connecting":
        return this.attempts.cancel(connectorId);
      case "connect":
      case "connect_another":
      case "retry_connect":
        void this.attempts.connect(connectorId);
    }
  }

  disconnectAll(connectorId: string) {
    for (const { id } of this.find(connectorId)?.accounts ?? []) void this.removals.disconnect(id);
  }

  /** The connectors of which the space has no account, by name; what can't be connected yet comes last. */
  @computed({ equals: isSameList }) private get offeredItems(): readonly ConnectorItem[] {
    return this.order
      .map((index) => this.items[index] as ConnectorItem)
      .filter(({ installed }) => !installed);
  }

  /** Only another catalogue has the items sorted anew, and no account. */
  @computed private get order(): readonly number[] {
    const texts = narrowed(() => this.items.map(({ sortText }) => sortText), isSameList);
    return [...texts.keys()].sort((a, b) => compareTexts(texts[a] as string, texts[b] as string));
  }

  private limitOf(category: string): number {
    return this.categoryLimits.get(category) ?? Connectors.categoryStep;
  }

  private itemOf(entry: AppCatalogEntry): ConnectorItem {
    const known = this.known.get(entry);
    if (known) return known;
    const item = new ConnectorItem(entry, this.attempts);
    this.known.set(entry, item);
    return item;
  }
}

/** What MobX compares lists with takes ten times as long. */
function isSameList(a: readonly unknown[], b: readonly unknown[]): boolean {
  return a.length === b.length && a.every((item, index) => item === b[index]);
}

/** Made with the first view that shows a connector. */
export function connectorsOf(runtime: AppRuntime): Connectors {
  runtime.connections.connectors ??= new Connectors(runtime);
  return runtime.connections.connectors;
}
