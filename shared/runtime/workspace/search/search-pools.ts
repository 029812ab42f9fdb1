/*
 * Looks for drive items, threads, skills, automations and cached files in the local database and
 * turns their rows into typed items for display. searchPools starts the five reads and returns a
 * promise for each, so a caller can use one pool before the others arrive, while runSearchPools
 * waits for them all. The query goes to the database as a pattern, and two things are also matched
 * here: the translated name of the storage and the full paths of files.
 */
import { t } from "@lingui/core/macro";
import { lastPathSegment } from "../../../last-path-segment.ts";
import type { SqlRow } from "../../../sync/engine.ts";
import { searchFsEntries } from "../../../sync/queries/fs-cache.ts";
import {
  searchAutomations,
  searchDriveItems,
  searchRootThreads,
  searchSkills,
  selectRecentRootDriveItems,
  selectRecentRootThreads,
} from "../../../sync/queries/search.ts";
import type { Maybe, Query } from "../../../sync/queries/sql.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { AutomationRow } from "../../control/automations/listed-automation.ts";
import { scheduleLabel } from "../../control/automations/schedule-label.ts";
import { DRIVE_ITEM_ICON_NAMES, parentPathOf } from "../../conversation/mentions/drive-mentions.ts";
import { shownItemName } from "../../files/drive/drive-items.ts";
import { readRows } from "../../ground/db/read-rows.ts";
import { matchesWordsInOrder, searchLikePattern } from "./search-text.ts";

/**
 * It limits the entries that are left after filtering, not the rows that are read.
 */
const maxFsEntries = 15;

export interface PoolSearch {
  /**
   * Only getAll is needed, so any object that has this method will do.
   */
  db: Pick<AppRuntime["db"], "getAll">;
  spaceId: Maybe;
  /**
   * Only the threads are narrowed down by user. The other four reads go by the space alone.
   */
  userId: Maybe;
  /** A blank one asks for the newest drive items and threads, and for nothing else. */
  query: string;
  /** The drive items whose children count too. */
  browsingFiles: readonly string[];
}

export interface PoolDriveItem {
  id: string;
  itemType: string;
  label: string;
  path: string;
  parentPath?: string;
  iconName: string;
}

export interface PoolThread {
  id: string;
  /** May be empty, as may that of a skill or an automation. */
  label: string;
}

export interface PoolSkill {
  id: string;
  label: string;
  sublabel?: string;
  containerId?: string;
  filePath?: string;
}

export interface PoolAutomation {
  id: string;
  label: string;
  sublabel: string;
}

export interface PoolFsEntry {
  /**
   * Made from the container and the path, as in "fs:docs:2026/plan.txt", and not taken from the
   * row, so two rows for one path get the same id.
   */
  id: string;
  containerId: string;
  path: string;
  label: string;
  sublabel?: string;
  isDir: boolean;
  iconName: "folder" | "file";
}

/**
 * Taken from the function itself, so a pool that is added there appears in this type too.
 */
export type SearchPools = Awaited<ReturnType<typeof runSearchPools>>;

/** A search of the open space for the user who is signed in. */
export function poolSearchOf({ db, drive, session, space }: AppRuntime, query: string): PoolSearch {
  const { browsingFiles } = drive;
  return { db, spaceId: space.currentSpaceId, userId: session.user?.id, query, browsingFiles };
}

/** Starts five reads of the local database, each of a few rows, the newest first. */
export function searchPools({ db, spaceId, userId, query, browsingFiles }: PoolSearch) {
  // Null marks a blank query. It selects the recent items below, and is passed on as it is to the
  // other three reads.
  const pattern = query.trim() ? searchLikePattern(query) : null;
  const read = (statement: Query) => readRows(db, statement);
  // The storage is shown under a translated name that its row does not hold, so the database can't
  // match it. The last argument tells whether the query fits that name: in Turkish "dosya" fits
  // "Dosyalar".
  const items = pattern
    ? searchDriveItems(spaceId, pattern, browsingFiles, matchesWordsInOrder(t`Files`, query))
    : selectRecentRootDriveItems(spaceId);
  const threads = pattern
    ? searchRootThreads(spaceId, userId, pattern)
    : selectRecentRootThreads(spaceId, userId);
  return {
    driveItems: read(items).then((rows) => rows.map(toDriveItem)),
    threads: read(threads).then((rows) => rows.map(toThread)),
    skills: read(searchSkills(spaceId, pattern)).then((rows) => rows.map(toSkill)),
    automations: read(searchAutomations(spaceId, pattern)).then((rows) => rows.map(toAutomation)),
    fsEntries: read(searchFsEntries(spaceId, pattern)).then((rows) => toFsEntries(rows, query)),
  };
}

export async function runSearchPools(search: PoolSearch) {
  const pools = searchPools(search);
  // The reads are already under way, so their order here costs no time. If one of them fails, the
  // whole search fails.
  const [driveItems, threads, skills, automations, fsEntries] = await Promise.all([
    pools.driveItems,
    pools.threads,
    pools.skills,
    pools.automations,
    pools.fsEntries,
  ]);
  return { driveItems, threads, skills, automations, fsEntries };
}

/**
 * Without the fallback, a null column would become the word "null".
 */
const text = (value: unknown) => String(value ?? "");

function toDriveItem(row: SqlRow): PoolDriveItem {
  const path = text(row.path);
  const itemType = text(row.type);
  // The label is the shown name, else the last part of the path, else the whole path. A nameless
  // file at docs/plan.md is labelled "plan.md", with "docs" as its parent path.
  return {
    id: text(row.id),
    itemType,
    label: shownItemName(itemType, text(row.name)) || lastPathSegment(path) || path,
    path,
    parentPath: parentPathOf(path),
    iconName: DRIVE_ITEM_ICON_NAMES[itemType] ?? "file",
  };
}

function toThread(row: SqlRow): PoolThread {
  return { id: text(row.id), label: text(row.title) };
}

function toSkill(row: SqlRow): PoolSkill {
  // An empty description, container or file path becomes undefined, so callers need to test for
  // one kind of absence only.
  return {
    id: text(row.id),
    label: text(row.name),
    sublabel: text(row.description) || undefined,
    containerId: text(row.container_drive_item_id) || undefined,
    filePath: text(row.file_path) || undefined,
  };
}

function toAutomation(row: SqlRow): PoolAutomation {
  // The schedule is put into words only for an automation that is switched on: "0 9 * * *" reads
  // "Every day at 9:00 AM" in English.
  const sublabel = row.enabled ? scheduleLabel(row as AutomationRow) : t`Disabled`;
  return { id: text(row.id), label: text(row.name), sublabel };
}

function toFsEntries(rows: readonly SqlRow[], query: string): PoolFsEntry[] {
  // A map finds duplicates by id and keeps the order of insertion, so the entries stay in the
  // order of the rows.
  const entries = new Map<string, PoolFsEntry>();
  for (const row of rows) {
    const containerId = text(row.container_drive_item_id);
    const label = text(row.name);
    const isDir = Boolean(row.is_dir);
    // That file is found as its skill.
    if (!label || (label === "SKILL.md" && !isDir)) continue;
    // The parent "2026" and the name "plan.txt" give "2026/plan.txt". An empty parent adds no
    // leading slash.
    const path = joinPath(text(row.parent_path), label);
    const id = `fs:${containerId}:${path}`;
    // The words of the query must occur in order within the whole path, folders included. Rows
    // that are dropped here don't count towards the limit.
    if (entries.has(id) || !matchesWordsInOrder(path, query)) continue;
    const container = shownItemName(row.container_type, text(row.container_name));
    // It names the container and the folder, as in "Docs/2026", and is left out when both are
    // empty.
    const sublabel = joinPath(container, text(row.parent_path)) || undefined;
    const iconName = isDir ? "folder" : "file";
    entries.set(id, { id, containerId, path, label, sublabel, isDir, iconName });
    // Checked after an entry was added, so the loop ends with exactly fifteen and later rows are
    // not looked at.
    if (entries.size === maxFsEntries) break;
  }
  return [...entries.values()];
}

export function joinPath(...parts: (string | undefined)[]): string {
  // Empty and undefined parts are dropped before joining, so "Docs" and "" give "Docs" without a
  // slash at the end.
  return parts.filter(Boolean).join("/");
}
