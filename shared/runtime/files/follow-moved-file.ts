import { runInAction } from "mobx";
import { lastPathSegment } from "../../last-path-segment.ts";
import { moveEditedText } from "../../sync/queries/edited-texts.ts";
import type { FsMove } from "../../types/realtime.ts";
import type { FileTabConfig, TabConfig } from "../../types/tab-config.ts";
import type { AppRuntime } from "../app-runtime.ts";
import { movedPath, normalizeFsPath } from "../drive/node-keys.ts";
import type { SidebarPinConfig } from "../sidebar/sidebar-pins.ts";
import type { PinnedItem } from "../tabs/pins/pinned-item.ts";
import { fileLocationKey } from "./file-location.ts";
import { unsavedEditsOf } from "./unsaved-edits.ts";

/** Tabs, pins, uploads and what is not saved go with a file that has moved, also with a folder above it. */
export function followMovedFile(runtime: AppRuntime, move: FsMove) {
  const { sidebarPins, tabStores, work } = runtime.panes;
  const moved = (config: TabConfig) => movedConfig(config, move);
  runInAction(() => {
    for (const { content } of tabStores.flatMap((store) => store.tabsOfType("file"))) {
      const path = newPathOf(content, move);
      if (path !== null) content.moveTo(move.to.containerId, path);
    }
    work.tabs.pins.renew((pin) => movedPin(pin, move));
    sidebarPins.renew((pin) => movedPin(pin, move));
    runtime.recentlyClosed.renewTabs(moved);
    runtime.recents.renewTabs(moved);
  });
  runtime.drive.tree?.uploads.follow(move);
  // The tabs have taken their edits along, but for those that were not shown yet.
  moveKeptEdits(runtime, move);
}

/** Null for a file that the move does not concern. */
function newPathOf(
  { containerId, filePath }: Pick<FileTabConfig, "containerId" | "filePath">,
  { from, to }: FsMove,
): string | null {
  if (containerId !== from.containerId) return null;
  const oldPath = normalizeFsPath(filePath);
  // At the top of another container it may have the same path.
  const isMoved = oldPath === from.path || oldPath.startsWith(`${from.path}/`);
  return isMoved ? movedPath(oldPath, from.path, to.path) : null;
}

/** The same object for what the move does not concern. */
function movedConfig<Config extends TabConfig | SidebarPinConfig>(
  config: Config,
  move: FsMove,
): Config {
  const filePath = config.type === "file" ? newPathOf(config, move) : null;
  if (filePath === null) return config;
  return { ...config, filePath, containerId: move.to.containerId, location: undefined };
}

function movedPin<Config extends SidebarPinConfig>(
  pin: PinnedItem<Config>,
  move: FsMove,
): PinnedItem<Config> {
  const config = movedConfig(pin.config, move);
  if (config === pin.config || config.type !== "file" || pin.config.type !== "file") return pin;
  const hadFileName = pin.title === lastPathSegment(pin.config.filePath);
  return { ...pin, config, title: hadFileName ? lastPathSegment(config.filePath) : pin.title };
}

function moveKeptEdits(runtime: AppRuntime, { from, to }: FsMove) {
  const { db, space } = runtime;
  const edits = unsavedEditsOf(runtime);
  const spaceId = space.currentSpaceId;
  if (!edits || !spaceId) return;
  const [oldKey, newKey] = [from, to].map((place) =>
    fileLocationKey({ type: "container", spaceId, ...place }),
  ) as [string, string];
  for (const id of edits.ids()) {
    const edit = edits.get(id);
    const movedId = movedPath(id, oldKey, newKey);
    if (!edit || movedId === id) continue;
    edits.put(movedId, edit);
    edits.remove(id);
    if (db.hasEngine) db.execute(...moveEditedText(id, movedId)).catch(() => {});
  }
}
