/*
 * Builds the context menu for a row, a selection or the empty space of an open folder. The row's
 * key decides the way: a file key leads to fileEntries, which puts its groups together directly,
 * any other to itemEntries, which prepares every entry it knows and then picks and orders them by
 * the ids that rowBehavior lists. Building changes nothing; labels and the enabled state are fixed
 * at that moment, and the work is done by the tree or the runtime when an entry runs.
 */
import { plural, t } from "@lingui/core/macro";
import type { AppRuntime } from "../../../app-runtime.ts";
import { checkoutLocationOf } from "../../../computers/terminal/terminal-locations.ts";
import { isBlocked } from "../availability.ts";
import { type FsPlace, parseFsNodeKey, splitFsPath } from "../node-keys.ts";
import type { DriveFlatRow } from "../tree/drive-row.ts";
import { pinTargetOf } from "../tree/pin-target.ts";
import { rowBehavior } from "../tree/row-behavior.ts";
import type { RowTree } from "../tree/row-tree.ts";
import { type DriveMenu, type MenuEntry, menuOf } from "./menu-entry.ts";
import { repositoryEntries } from "./repository-entries.ts";

/**
 * Kept apart from MenuTarget so that folderMenu, which has no clicked row to offer, can share
 * newEntries and canChangeFiles.
 */
interface PlaceOfMenu {
  runtime: AppRuntime;
  tree: RowTree;
}

interface MenuTarget extends PlaceOfMenu {
  row: DriveFlatRow;
  /** With the row itself. */
  selected: readonly DriveFlatRow[];
}

/** The menu of a row, or of all that are selected with it. It has only what can be done now. */
export function rowMenu(
  runtime: AppRuntime,
  tree: RowTree,
  row: DriveFlatRow,
  selected: readonly DriveFlatRow[],
): DriveMenu {
  // A key like "fs:a1:docs/x.md" gives container "a1" and path "docs/x.md"; a key of another form
  // gives null and so means an item.
  const place = parseFsNodeKey(row.key);
  const target = { runtime, tree, row, selected };
  return menuOf(place ? fileEntries(target, place) : itemEntries(target));
}

/** What can be made in a folder that has no row. */
export function folderMenu(runtime: AppRuntime, tree: RowTree, { key }: DriveFlatRow): DriveMenu {
  const { containerId = "", path = "" } = parseFsNodeKey(key) ?? {};
  return menuOf([newEntries({ runtime, tree }, containerId, path)]);
}

function fileEntries(target: MenuTarget, place: FsPlace): MenuEntry[][] {
  const { runtime, tree, row, selected } = target;
  const { commands } = tree;
  const { containerId, path } = place;
  const { isFolder, isSkillFolder } = row.flags;
  // Entries that change files stay visible but disabled when this is false. Copying the name
  // changes nothing and doesn't depend on it.
  const enabled = canChangeFiles(target, containerId);
  // New entries go into a folder but beside a file: for the file "docs/a.txt" that is "docs", for
  // "a.txt" the empty path, the root.
  const dirPath = isFolder ? path : splitFsPath(path).dirPath;
  const count = selected.length;
  return [
    isSkillFolder ? [] : newEntries(target, containerId, dirPath),
    [
      { id: "rename", label: t`Rename`, enabled, run: () => void commands.rename(row) },
      {
        id: "copyName",
        label: t`Copy name`,
        run: () => void runtime.copyToClipboard(row.node.name),
      },
    ],
    [
      {
        id: "delete",
        label: count > 1 ? t`Delete ${count} items` : t`Move to Trash`,
        enabled,
        // Takes the whole selection, whereas rename and copyName act on the clicked row alone,
        // however many are selected.
        run: () => void commands.moveToTrash(selected),
      },
    ],
    count > 1 ? [] : entriesOfMount(target, place),
    isSkillFolder ? [] : [hiddenFilesEntry(tree)],
  ];
}

/** What else can be done with a file that lies on a computer. */
function entriesOfMount({ runtime, tree, row }: MenuTarget, { containerId, path }: FsPlace) {
  const container = tree.items.items.find(({ id }) => id === containerId);
  // Undefined when the container isn't found, null when its files aren't on this device. Either
  // way "Show in folder" is dropped below.
  const localPath = container && tree.mounts.localPathOf(container);
  const { contextMenu } = rowBehavior(row);
  const entries: MenuEntry[] = [
    {
      id: "copyToDrive",
      label: t`Copy to Drive`,
      enabled: canChangeFiles({ runtime, tree }, containerId),
      run: () => void tree.commands.copyToDrive(row),
    },
    {
      id: "mountFileReveal",
      label: t`Show in folder`,
      // Without a local path this text would be something like "null/docs", but the filter below
      // then removes the entry, so it can't run.
      run: () => void runtime.revealLocalFolder(`${localPath}/${path}`),
    },
  ];
  return entries.filter(({ id }) => {
    return contextMenu.includes(id) && (id !== "mountFileReveal" || localPath);
  });
}

function itemEntries(target: MenuTarget): MenuEntry[][] {
  const { runtime, tree, row, selected } = target;
  const { commands } = tree;
  const { item, name } = row.node;
  const { contextMenu, batchContextMenu } = rowBehavior(row);
  const count = selected.length;
  // Both the label and the action of delete use this list: with five rows selected, two of which
  // can't be deleted, the label says 3 and three go.
  const deletable = selected.filter((one) => commands.canDelete(one));
  const isBrowsing = tree.expansion.browsingFiles.has(item.id);
  const localPath = tree.mounts.localPathOf(item);
  // The terminal code takes the raw row, not the item. Where there is none, hasTerminal is falsy
  // and the entry doesn't show.
  const data = runtime.drive.data.activeRawRows.find(({ id }) => id === item.id);
  const hasTerminal = runtime.canOpenTab("terminal") && data && checkoutLocationOf(data) !== null;
  // Built in full whether shown or not, so an entry added here, or by repositoryEntries, appears
  // only if one of the id lists below names it.
  const known: MenuEntry[] = [
    { id: "info", label: t`Get Info`, run: () => tree.showInfo(item) },
    { id: "newFolder", label: t`New folder`, run: () => void commands.createFolder(row) },
    {
      id: "openTerminal",
      label: t`Open terminal`,
      run: () => data && void runtime.terminal.openTerminalForRow(data),
    },
    { id: "rename", label: t`Rename`, run: () => void commands.rename(row) },
    {
      id: "delete",
      label: count > 1 ? t`Delete ${{ count: deletable.length }} items` : t`Delete`,
      run: () => void commands.moveToTrash(deletable),
    },
    {
      id: "restore",
      label: count > 1 ? t`Restore ${count} items` : t`Restore`,
      run: () => void commands.restore(selected),
    },
    {
      id: "deletePermanently",
      label: count > 1 ? t`Delete ${count} items permanently` : t`Delete permanently`,
      run: () => void commands.deletePermanently(selected),
    },
    { id: "copyName", label: t`Copy name`, run: () => void runtime.copyToClipboard(name) },
    {
      id: "copyNames",
      label: plural(count, { one: "Copy # name", other: "Copy # names" }),
      run: () => void runtime.copyToClipboard(selected.map(({ node }) => node.name).join("\n")),
    },
    {
      id: "copyId",
      label: t`Copy ID`,
      run: () => void runtime.copyToClipboard(item.id, t`Copied ID`),
    },
    { id: "cloneRetry", label: t`Retry clone`, run: () => void tree.mounts.retryClone(item) },
    { id: "mountResync", label: t`Re-sync`, run: () => void tree.mounts.resync(item) },
    {
      id: "mountOpenFinder",
      label: t`Show in folder`,
      // The fallback only satisfies the type: isPossible drops this entry when localPath is null.
      run: () => void runtime.revealLocalFolder(localPath ?? ""),
    },
    { id: "mountUnmount", label: t`Disconnect`, run: () => void tree.mounts.disconnect(item) },
    {
      id: "browseDraftFiles",
      label: isBrowsing ? t`Hide files` : t`Browse files`,
      run: () => tree.expansion.toggleBrowseFiles(item.id),
    },
    ...repositoryEntries(runtime, item),
  ];
  // A draft has this fixed list in place of the one of its row's kind. With several rows selected,
  // batchContextMenu is used regardless.
  const listed = row.flags.isDraftApp ? ["browseDraftFiles", "openTerminal"] : contextMenu;
  // Holds extra conditions only; an id that isn't named here counts as possible.
  const isPossible: Record<string, boolean> = {
    browseDraftFiles: canBrowseFiles(target),
    openTerminal: Boolean(hasTerminal),
    mountOpenFinder: localPath !== null,
    mountResync: tree.mounts.canResync(item),
    // A container has its own for files.
    newFolder: row.flags.isFolder,
  };
  const ids = (count > 1 ? batchContextMenu : listed).filter((id) => isPossible[id] ?? true);
  // The order comes from the ids, not from known. An id without an entry, such as gitPull when
  // there is nothing to pull, simply falls out.
  const actions = ids.flatMap((id) => known.filter((entry) => entry.id === id));
  // An item in the trash gets neither pins nor entries for files.
  if (item.deletedAt) return [actions];
  const pins = count === 1 && tree.isPinned(item.id) ? [unpinEntry(target)] : [];
  if (!tree.showsFiles(item) || count > 1) return [pins, actions];
  // Reached only for a single item whose files show in the tree; the empty path makes new entries
  // at its root.
  return [newEntries(target, item.id, ""), actions, [hiddenFilesEntry(tree)]];
}

/**
 * Its "newFolder" makes a directory among files, the one in itemEntries a folder of the drive.
 * They share an id and select runs the first match, so one menu must not hold both.
 */
function newEntries(target: PlaceOfMenu, containerId: string, dirPath: string): MenuEntry[] {
  const { nameField } = target.tree;
  const enabled = canChangeFiles(target, containerId);
  // Returns the function to run, so nothing is created until the entry is chosen.
  const create = (type: "file" | "dir") => () => nameField.create(containerId, dirPath, type);
  return [
    { id: "newFile", label: t`New file`, enabled, run: create("file") },
    { id: "newFolder", label: t`New folder`, enabled, run: create("dir") },
  ];
}

function unpinEntry({ runtime, row }: MenuTarget): MenuEntry {
  const { sidebarPins } = runtime.panes;
  const pinned = pinTargetOf(runtime, row);
  // Looked up while the menu is built; when no pin is found, run does nothing.
  const pin = pinned && sidebarPins.findPin(pinned.config);
  return { id: "unpin", label: t`Unpin`, run: () => pin && sidebarPins.unpin(pin.id) };
}

function hiddenFilesEntry(tree: RowTree): MenuEntry {
  const label = tree.showHiddenFiles ? t`Hide hidden files` : t`Show hidden files`;
  return { id: "toggleHiddenFiles", label, run: () => tree.toggleHiddenFiles() };
}

/** Not without a network, nor while no rows show that could be changed, or get a name. */
function canChangeFiles({ runtime, tree }: PlaceOfMenu, containerId: string): boolean {
  // A container that isn't found counts as not hidden, which leaves the network alone to decide.
  const container = tree.items.items.find(({ id }) => id === containerId);
  const isHidden = container && isBlocked(container, tree.obstacleTo(container));
  return runtime.utils.isOnline() && !isHidden;
}

function canBrowseFiles({ tree, row }: MenuTarget): boolean {
  const { canOpenBuild, isDraftApp, isPureSkillApp } = row.flags;
  // Items inside rule browsing out, whichever of the flags would allow it.
  const hasDrafts = tree.items.hasItemsInside(row.node.item);
  return (canOpenBuild || isDraftApp) && !isPureSkillApp && !hasDrafts;
}
