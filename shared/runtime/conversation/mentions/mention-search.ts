import { t } from "@lingui/core/macro";
import { foldLetters } from "../../../fold-letters.ts";
import { searchSecretCollections, searchSecrets } from "../../../sync/queries/search.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { readRows } from "../../ground/db/read-rows.ts";
import {
  type BackgroundResource,
  listBackgroundResources,
  sessionIdsOf,
} from "../../workspace/panes/background-resources.ts";
import { findOlderThreads } from "../../workspace/search/older-threads.ts";
import { poolSearchOf, runSearchPools } from "../../workspace/search/search-pools.ts";
import { searchLikePattern, searchWords } from "../../workspace/search/search-text.ts";
import { joinMenuGroups } from "../composer/composer-menu.ts";
import { isThreadModeEnabled } from "../thread/thread-mode.ts";
import {
  automationCandidate,
  collectionCandidate,
  driveItemCandidate,
  fsEntryCandidate,
  resourceCandidates,
  secretCandidate,
  skillCandidate,
  tabCandidate,
  threadCandidate,
} from "./mention-candidates.ts";
import {
  candidateRows,
  type MentionAction,
  type MentionBrowsePools,
  type MentionCandidate,
  type MentionFindings,
  type MentionRow,
} from "./mention-rows.ts";
import { rankMentionCandidates } from "./rank-mentions.ts";

const maxSuggestions = 3;
/** Files are found by their names: the five newest would be a poor list of them. */
const offeredCategories = ["browser", "terminal", "tabs", "apps", "threads"] as const;

/** What the "@" menu offers for a query, of the open space only. */
export async function findMentions(
  runtime: AppRuntime,
  query: string,
  actionIds?: readonly string[],
): Promise<MentionFindings> {
  const spaceId = runtime.space.currentSpaceId;
  const wanted = foldLetters(query.trim());
  const actions = composerActions()
    .filter(({ id }) => actionIds?.includes(id) ?? true)
    .filter(({ label, description }) => foldLetters(`${label} ${description}`).includes(wanted))
    .map((action): MentionRow => ({ kind: "action", action }));
  if (spaceId && !wanted) return browse(runtime, spaceId, actions);
  // "@..." would find everything, and Enter would choose where it is meant to send.
  const isSearch = spaceId && searchWords(query).length > 0;
  const found = isSearch ? await search(runtime, spaceId, query) : [];
  return { rows: joinMenuGroups(candidateRows(found), actions) };
}

/** The rows for threads that the device doesn't hold. They come late, so they belong behind all others. */
export async function findOlderMentions(
  runtime: AppRuntime,
  query: string,
  found: readonly MentionCandidate[],
  isWanted: () => boolean,
): Promise<MentionRow[]> {
  const threads = await findOlderThreads(runtime, query, found, isWanted);
  return candidateRows(threads.map(threadCandidate));
}

async function browse(
  runtime: AppRuntime,
  spaceId: string,
  actions: readonly MentionRow[],
): Promise<MentionFindings> {
  const [{ driveItems, threads }, resources] = await Promise.all([
    runSearchPools(poolSearchOf(runtime, "")),
    readResources(runtime),
  ]);
  const items = driveItems.map((item) => driveItemCandidate(item, spaceId));
  const { switcherTabs } = runtime.tabs;
  const pools: MentionBrowsePools = {
    browser: resourceCandidates(resources, "browser"),
    terminal: resourceCandidates(resources, "terminal"),
    tabs: switcherTabs.map(tabCandidate),
    apps: items.filter(({ type }) => type === "app"),
    files: items.filter(({ type }) => type !== "app"),
    threads: threads.map(threadCandidate),
  };
  const { activeTab } = runtime.panes.activePane;
  const runningIds = new Set(resources.map(({ resourceId }) => resourceId));
  const running = switcherTabs.filter(
    (tab) => tab !== activeTab && sessionIdsOf([tab]).some((id) => runningIds.has(id)),
  );
  const open = [...(activeTab ? [activeTab] : []), ...running].map(tabCandidate);
  const suggestions = [...open, ...pools.apps, ...pools.files, ...pools.threads];
  const categories = offeredCategories
    .filter((id) => pools[id].length > 0)
    .map((id): MentionRow => ({ kind: "category", categoryId: id }));
  const offered = candidateRows(suggestions.slice(0, maxSuggestions));
  return { pools, rows: joinMenuGroups(offered, actions, categories) };
}

async function search(runtime: AppRuntime, spaceId: string, query: string) {
  const pattern = searchLikePattern(query);
  const [pools, resources, collections, secrets] = await Promise.all([
    runSearchPools(poolSearchOf(runtime, query)),
    readResources(runtime),
    readRows(runtime.db, searchSecretCollections(spaceId, pattern)),
    readRows(runtime.db, searchSecrets(spaceId, pattern)),
  ]);
  const candidates = [
    ...pools.driveItems.map((item) => driveItemCandidate(item, spaceId)),
    ...pools.skills.map((skill) => skillCandidate(skill, spaceId)),
    ...pools.automations.map(automationCandidate),
    ...pools.fsEntries.map((entry) => fsEntryCandidate(entry, spaceId)),
    ...pools.threads.map(threadCandidate),
    ...collections.map((row) => collectionCandidate(row, spaceId)),
    ...secrets.map((row) => secretCandidate(row, spaceId)),
    ...resourceCandidates(resources, "browser"),
    ...resourceCandidates(resources, "terminal"),
    ...runtime.tabs.switcherTabs.map(tabCandidate),
  ];
  const { activeTab } = runtime.panes.activePane;
  return rankMentionCandidates(candidates, query, activeTab?.id, resources);
}

async function readResources(runtime: AppRuntime): Promise<BackgroundResource[]> {
  await runtime.computerSettings.whenRead();
  return listBackgroundResources(runtime);
}

/** An open menu follows the language: its texts are made whenever they are read. */
function composerActions(): MentionAction[] {
  const ask: MentionAction = {
    id: "mode",
    mode: "ask",
    get label() {
      return t({ message: "Ask", context: "mode" });
    },
    get description() {
      return t`Answers without changing anything`;
    },
    iconName: "chat-circle",
    color: "color-mix(in srgb, var(--success) 78%, var(--text-muted))",
  };
  const attach: MentionAction = {
    id: "attach-files",
    get label() {
      return t`Attach files`;
    },
    get description() {
      return t`From this computer`;
    },
    iconName: "paperclip",
  };
  return isThreadModeEnabled("ask") ? [ask, attach] : [attach];
}
