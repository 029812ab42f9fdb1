/*
 * Finds what a typed query can mention and puts the composer's matching actions after it. An empty
 * query gives the newest threads; any other reads drive items and threads by a LIKE pattern, then
 * filters and orders them by the label that is shown. Nothing is kept between calls, so a caller
 * that searches again has to drop an overtaken answer itself.
 */
import { t } from "@lingui/core/macro";
import { searchDriveItems } from "../../sync/queries/drive.ts";
import type { Query } from "../../sync/queries/sql.ts";
import { searchRootThreads, selectRecentRootThreads } from "../../sync/queries/threads.ts";
import type { AppRuntime } from "../app-runtime.ts";
import { joinMenuGroups } from "../composer/composer-menu.ts";
import { matchesWordsInOrder, searchLikePattern, searchWords } from "../search/search-text.ts";
import { isThreadModeEnabled } from "../thread/thread-mode.ts";
import { driveRowToMention, parentPathOf } from "./drive-mentions.ts";
import type { MentionAction, MentionCandidate, MentionRow } from "./mention-rows.ts";

const maxSuggestions = 3;

type ThreadRow = { id: string; title: string | null };
type ItemRow = { id: string; name: string; path: string; type: string };

/** What can be mentioned so far: threads and drive items. The composer's actions follow them. */
export async function findMentionRows(runtime: AppRuntime, query: string): Promise<MentionRow[]> {
  const candidates = await findCandidates(runtime, query);
  // An empty string is part of any text, so an empty query keeps all the actions.
  const wanted = query.trim().toLowerCase();
  const actions = composerActions().filter(({ label, description }) =>
    `${label} ${description}`.toLowerCase().includes(wanted),
  );
  return joinMenuGroups<MentionRow>(
    candidates.map((candidate) => ({ kind: "candidate", candidate })),
    actions.map((action) => ({ kind: "action", action })),
  );
}

async function findCandidates(runtime: AppRuntime, query: string): Promise<MentionCandidate[]> {
  const spaceId = runtime.space.currentSpaceId;
  const userId = runtime.session.user?.id;
  // Without a space there are no candidates, but the actions are still offered.
  if (!spaceId) return [];
  // A query with empty SQL counts as one without rows and never reaches the database. `Row` is
  // only a cast: the caller must name the type that fits its query.
  const read = async <Row>([sql, params]: Query) =>
    (sql ? await runtime.db.getAll(sql, params) : []) as Row[];

  if (!query.trim()) {
    const newest = await read<ThreadRow>(selectRecentRootThreads(spaceId, userId));
    // The limit holds for this list alone; typed searches are not cut here.
    return newest.slice(0, maxSuggestions).map(threadCandidate);
  }
  // "@..." would find everything, and Enter would choose where it is meant to send.
  if (searchWords(query).length === 0) return [];

  const pattern = searchLikePattern(query);
  const [items, threads] = await Promise.all([
    read<ItemRow>(searchDriveItems(spaceId, pattern)),
    read<ThreadRow>(searchRootThreads(spaceId, userId, pattern)),
  ]);
  // The sort is stable, so among equally close labels items stay before threads, each in the order
  // of the database.
  return [...items.map((item) => itemCandidate(item, spaceId)), ...threads.map(threadCandidate)]
    .filter(({ label }) => matchesWordsInOrder(label, query))
    .sort((a, b) => closeness(b.label, query) - closeness(a.label, query));
}

/**
 * From 0 to 2: for "report", "Report" gets 2, "report (1).pdf" gets 1 for its beginning, and "Old
 * reports" gets 0.
 */
function closeness(label: string, query: string): number {
  const [name, wanted] = [label.toLowerCase(), query.trim().toLowerCase()];
  return Number(name.startsWith(wanted)) + Number(name === wanted);
}

function threadCandidate({ id, title }: ThreadRow): MentionCandidate {
  return {
    id,
    type: "thread",
    label: title || t`Untitled`,
    iconName: "chat-circle",
    threadId: id,
    sourceCategory: t`Threads`,
  };
}

function itemCandidate({ id, name, path, type }: ItemRow, spaceId: string): MentionCandidate {
  const item = { id, path, parentPath: parentPathOf(path) };
  return {
    ...driveRowToMention({ key: id, name, nodeType: type, isFsEntry: false, item }, spaceId),
    sourceCategory: type === "app" ? t`Apps` : t`Files`,
  };
}

/**
 * Built anew for each search, so that the labels are in the language active at that time.
 */
function composerActions(): MentionAction[] {
  const ask: MentionAction = {
    id: "mode",
    mode: "ask",
    label: t`Ask`,
    description: t`Answers without changing anything`,
    iconName: "chat-circle",
    color: "color-mix(in srgb, var(--success) 78%, var(--text-muted))",
  };
  const attach: MentionAction = {
    id: "attach-files",
    label: t`Attach files`,
    description: t`From this computer`,
    iconName: "paperclip",
  };
  return isThreadModeEnabled("ask") ? [ask, attach] : [attach];
}
