import { action, observable, observableRef } from "mobx";
import { foldLetters } from "../../../fold-letters.ts";

/** A section, or a group of them. */
export interface SettingsEntry {
  id: string;
  label: string;
  keywords: readonly string[];
  children?: readonly { id: string; label: string }[];
}

/** What the navigation of the settings shows: the rows that match, the open groups and the section in view. */
export class SettingsNavigation {
  /** Never a group, but one of its children. */
  @observable accessor activeSection = "profile";
  @observable accessor search = "";
  /** How often the settings were asked for while they were open. Each time the search gets the keyboard. */
  @observable accessor reopenings = 0;
  /** What stands in each section, as the page last had it. */
  @observableRef private accessor pageTexts: ReadonlyMap<string, string> = new Map();
  private readonly expandedGroups = observable.set<string>();
  /** By the ids of their children. */
  private readonly groups: ReadonlyMap<string, string>;
  private readonly firstChildren: ReadonlyMap<string, string>;

  constructor(entries: readonly SettingsEntry[]) {
    const children = entries.flatMap(({ id, children = [] }) =>
      children.map((child) => ({ groupId: id, id: child.id })),
    );
    this.groups = new Map(children.map(({ groupId, id }) => [id, groupId]));
    this.firstChildren = new Map(children.reverse().map(({ groupId, id }) => [groupId, id]));
  }

  @action reset() {
    this.reopenings++;
    this.search = "";
    this.expandedGroups.clear();
  }

  @action setSearch(search: string, pageTexts = this.pageTexts) {
    this.search = search;
    this.pageTexts = pageTexts;
  }

  /** Each word may stand elsewhere. Only whole groups are found. */
  matches({ id, label, keywords, children = [] }: SettingsEntry): boolean {
    const shown = [id, ...children.map((child) => child.id)].map((one) => this.pageTexts.get(one));
    const text = foldLetters([label, ...keywords, ...shown].join(" "));
    return foldLetters(this.search)
      .split(/\s+/)
      .every((word) => text.includes(word));
  }

  /** Whether the rows of its children show; while something is searched, they all do. */
  isExpanded(groupId: string): boolean {
    return this.search !== "" || this.expandedGroups.has(groupId);
  }

  @action toggleGroup(groupId: string) {
    if (!this.expandedGroups.delete(groupId)) this.expandedGroups.add(groupId);
  }

  /** A folded group stands for its children. */
  isActive(id: string): boolean {
    const { activeSection } = this;
    return id === activeSection || (this.isGroupInView(id) && !this.isExpanded(id));
  }

  isGroupInView(groupId: string): boolean {
    return this.groups.get(this.activeSection) === groupId;
  }

  /** The section to which the page goes for this id; that of a group is its first child. */
  targetOf(id: string): string {
    return this.firstChildren.get(id) ?? id;
  }

  /** For a click on its row. */
  @action choose(id: string) {
    const target = this.targetOf(id);
    const groupId = this.groups.get(target);
    if (groupId) this.expandedGroups.add(groupId);
    this.search = "";
    this.activeSection = target;
  }

  /** For a link, which opens no group by the name of a child. */
  @action show(id: string) {
    if (this.firstChildren.has(id)) this.expandedGroups.add(id);
    this.activeSection = this.targetOf(id);
  }

  /** The group in view is open, and closes behind the user. */
  @action follow(id: string) {
    const [before, now] = [this.activeSection, id].map((section) => this.groups.get(section));
    this.activeSection = id;
    if (before === now) return;
    if (before) this.expandedGroups.delete(before);
    if (now) this.expandedGroups.add(now);
  }
}
