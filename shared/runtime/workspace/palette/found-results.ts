/*
 * Turns what the searches have found into palette rows, each with the action that opens it.
 * `poolResults` maps findings passed in by the caller: files, skills and threads. `contentResults`
 * reads the text search from its store and lays the matches out under their files. Nothing is
 * opened while the rows are built; their `onSelect` closures do that later, with the ids they
 * captured.
 */
import { t } from "@lingui/core/macro";
import { findOccurrences } from "../../../sync/find-occurrences.ts";
import type { TabConfig } from "../../../types/tab-config.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { parentPathOf } from "../../conversation/mentions/drive-mentions.ts";
import { threadTabConfig } from "../../conversation/thread/tab/thread-tab-config.ts";
import { isContainerItem } from "../../files/drive/drive-items.ts";
import { joinPath, type PoolThread } from "../search/search-pools.ts";
import { type ContentSearchFile, searchOf } from "../search/search-store.ts";
import type { PaletteResult } from "./palette-records.ts";
import type { Findings } from "./palette-search.ts";

/** The rows of what the pools have found, by their section. */
export function poolResults({ drive, panes }: AppRuntime, findings: Findings) {
  const { spaceId } = findings;
  const open = (config: TabConfig) => panes.navigation.openResource({ config });
  // A drive item passes only its own id. Entries and skills lie inside a container, whose id
  // serves as both drive item and container.
  const openFile = (filePath: string, driveItemId: string, containerId?: string) =>
    open({ type: "file", filePath, driveItemId, containerId, spaceId, text: "" });
  const showFolder = (containerId: string, path = "") =>
    void drive.openFolderReference({ spaceId, containerId, path });

  const items = findings.driveItems.map((item): PaletteResult => {
    const { id, label, itemType, iconName } = item;
    const row = { id, type: "file", label, sublabel: item.parentPath, itemType, iconName } as const;
    if (itemType !== "app") {
      // The item type decides and not the icon: a "storage" shows in the drive, a "file" opens as
      // a tab, even if both are drawn as folders.
      const isFolder = isContainerItem({ type: itemType });
      return { ...row, onSelect: () => (isFolder ? showFolder(id) : openFile(item.path, id)) };
    }
    // Apps need their id and icon on the row as well as in the tab.
    const iconUrl = findings.appIcons.get(id);
    const onSelect = () => open({ type: "app", appId: id, appName: label, spaceId, iconUrl });
    return { ...row, appId: id, iconUrl, onSelect };
  });
  // `look` holds what is left for drawing, such as id and label. Entries have no item type of
  // their own, so the icon name stands in for it.
  const entries = findings.fsEntries.map(
    ({ containerId, path, isDir, ...look }): PaletteResult => ({
      ...look,
      type: "file",
      itemType: look.iconName,
      onSelect: () =>
        isDir ? showFolder(containerId, path) : openFile(path, containerId, containerId),
    }),
  );
  const skills = findings.skills.map(
    ({ id, label, sublabel, containerId, filePath }): PaletteResult => ({
      id: `skill:${id}`,
      type: "skill",
      label: label || t`Untitled skill`,
      sublabel,
      iconName: "brain",
      // Without a container or a path there is no file to open, and choosing the row opens
      // nothing.
      onSelect: () => containerId && filePath && openFile(filePath, containerId, containerId),
    }),
  );
  const threadResult = ({ id, label: title }: PoolThread): PaletteResult => {
    const label = title || t`Untitled`;
    const onSelect = () => open(threadTabConfig(id, label));
    return { id, type: "thread", label, iconName: "chat-circle", onSelect };
  };
  return {
    files: [...items, ...entries],
    skills,
    threads: findings.threads.map(threadResult),
    olderThreads: (findings.olderThreads ?? []).map(threadResult),
  };
}

/** A heading for each file in which the service has found the text, and under it the lines. */
export function contentResults(runtime: AppRuntime): PaletteResult[] {
  // Headings and lines come from the store of the text search, so folding a file there changes the
  // rows here.
  const search = searchOf(runtime);
  return search.results.flatMap((file) => {
    const { key, fileName, matches } = file;
    const collapsed = search.collapsed.has(key);
    const folder = joinPath(file.containerName, parentPathOf(file.path));
    const heading: PaletteResult = {
      id: `content:${key}`,
      type: "content",
      label: fileName,
      content: { kind: "file", fileName, folder, matchCount: matches.length, collapsed },
      keepSheetOpen: true,
      onSelect: () => search.toggleCollapsed(key),
    };
    // A folded file keeps its heading, with the full number of matches, and loses only the lines.
    if (collapsed) return heading;
    const lines = matches.map(
      ({ line, content }, position): PaletteResult => ({
        id: `content:${key}:${line}:${position}`,
        type: "content",
        label: content.trim(),
        content: { kind: "match", line, ...splitAround(content.trim(), search.searchedQuery) },
        onSelect: () => openAtLine(runtime, file, line),
      }),
    );
    return [heading, ...lines];
  });
}

/**
 * Marks the first occurrence only. "const total" with "tot" found at 6 to 9 gives "const ", "tot"
 * and "al". Without an occurrence the whole text lands in `before`, and the other two parts are
 * empty.
 */
function splitAround(text: string, query: string) {
  const { start, end } = findOccurrences(text, query)[0] ?? {
    start: text.length,
    end: text.length,
  };
  return { before: text.slice(0, start), match: text.slice(start, end), after: text.slice(end) };
}

/**
 * The space is read when the line is chosen, as the found file does not bring one along here. The
 * line is revealed after opening, and only if a file tab came back.
 */
function openAtLine({ panes, space }: AppRuntime, file: ContentSearchFile, line: number) {
  const spaceId = space.currentSpaceId;
  if (!spaceId) throw new Error("Cannot open a search result without a space");
  const { containerId, path: filePath } = file;
  const config = { type: "file", filePath, containerId, spaceId, text: "" } as const;
  const tab = panes.navigation.openResource({ config });
  if (tab?.type === "file") tab.revealLines(line);
}
