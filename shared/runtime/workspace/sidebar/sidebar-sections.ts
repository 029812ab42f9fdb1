/*
 * Holds the set of folded sections and writes it under a key made of the scope. The scope must be
 * set before a toggle is kept: without one, folding works in memory only.
 */
import { action, observableRef } from "mobx";
import { listOf } from "../../../json.ts";
import { readJson } from "../../ground/storage/read-json.ts";
import type { RuntimeStorage } from "../../ground/storage/runtime-storage.ts";

const sectionIds = ["pinned"] as const;

export type SidebarSectionId = (typeof sectionIds)[number];

/** Which sections of the sidebar are folded, for each user and space. */
export class SidebarSections {
  @observableRef accessor collapsed: ReadonlySet<SidebarSectionId> = new Set();

  private storageKey: string | null = null;

  constructor(private readonly storage: RuntimeStorage) {}

  isCollapsed(id: SidebarSectionId): boolean {
    return this.collapsed.has(id);
  }

  @action toggle(id: SidebarSectionId) {
    // Only the reference is observed, so a change inside the old set would go unnoticed; a new set
    // replaces it.
    const collapsed = new Set(this.collapsed);
    if (!collapsed.delete(id)) collapsed.add(id);
    this.collapsed = collapsed;
    if (this.storageKey) this.storage.set(this.storageKey, JSON.stringify([...collapsed]));
  }

  @action switchToScope(scope: string | null) {
    this.storageKey = scope && `sidebar-sections:${scope}`;
    const stored = listOf(this.storageKey && readJson(this.storage, this.storageKey));
    // Going through the known ids drops stored ones that name no section.
    this.collapsed = new Set(sectionIds.filter((id) => stored.includes(id)));
  }
}
