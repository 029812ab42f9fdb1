/*
 * Carries out a drop of rows within the tree, and copies a file row into a storage. Rows whose
 * keys parse to a place in a container count as files, the others as drive items, and the first
 * place decides which way a whole drop goes. File paths first lose those whose names are taken in
 * the target folder. What is left moves at once within its container, while a drop into another
 * one waits for the user to choose between move and copy. Refusals come back by path and are told
 * as one message for each reason. Nothing is remembered between calls.
 */
import { t } from "@lingui/core/macro";
import { grouped } from "../../../../grouped.ts";
import { lastPathSegment } from "../../../../last-path-segment.ts";
import { nameTakenText } from "../../../../types/failure-codes.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { codeText } from "../../../ground/api/failure-text.ts";
import { tellUser } from "../../../ground/toasts/tell-user.ts";
import { outermost, type Refusals } from "../changes/file-changes.ts";
import { quoted, takenText } from "../changes/taken-names.ts";
import { type FsPlace, joinFsPath, parseFsNodeKey, splitFsPath } from "../node-keys.ts";
import type { DriveFlatRow } from "../tree/drive-row.ts";
import { hangsOnItem, rowBehavior } from "../tree/row-behavior.ts";
import type { RowTree } from "../tree/row-tree.ts";
import { type DropFolder, isFolderOfItems } from "./drop-target.ts";

/** Moves rows to where they are dropped. What can't go there stays, and a toast names it. */
export class RowMoves {
  constructor(
    private readonly runtime: AppRuntime,
    private readonly tree: RowTree,
  ) {}

  async moveInto(rows: readonly DriveFlatRow[], target: DropFolder): Promise<void> {
    const movable = rows.filter((row) => rowBehavior(row).canDrag && !hangsOnItem(row));
    const places = outermost(movable).map(({ key }) => parseFsNodeKey(key) as FsPlace);
    // Keys of drive items parse to no place, so a missing first one sends the rows on as items. An
    // empty drop takes that way too.
    const [first] = places;
    if (!first) return this.moveItems(movable, target);
    // Files need a container, and the top of the drive is none, so such a drop ends without a
    // word.
    if (target === "root") return;
    if (!isFolderOfItems(target)) return this.moveFiles(first.containerId, places, target);
    const { name } = target.node;
    this.runtime.toast.error(
      t`"${name}" can't hold files. They lie in storages and connected folders.`,
    );
  }

  /** Into the first storage, where it shows. */
  async copyToDrive(row: DriveFlatRow): Promise<void> {
    const { expansion, items } = this.tree;
    const place = parseFsNodeKey(row.key);
    const storage = items.items.find(({ type, deletedAt }) => type === "storage" && !deletedAt);
    if (!place) return;
    if (!storage) {
      this.runtime.toast.error(t`No storage container available`);
      return;
    }
    const folder = { containerId: storage.id, path: "" };
    // No paths are left when the name is taken; `free` has told the user by then.
    const paths = [...(await this.free([place.path], folder)).keys()];
    if (paths.length === 0) return;
    expansion.expand(storage.id);
    await this.transfer("copy", place.containerId, paths, folder);
  }

  private async moveItems(rows: readonly DriveFlatRow[], target: DropFolder): Promise<void> {
    const { expansion, itemChanges } = this.tree;
    if (target !== "root") expansion.expand(target.key);
    const folderPath = target === "root" ? "" : target.node.item.path;
    await itemChanges.move(
      rows.map(({ key }) => key),
      folderPath,
    );
  }

  /** All that are selected together lie in one container. */
  private async moveFiles(
    containerId: string,
    places: readonly FsPlace[],
    target: DriveFlatRow,
  ): Promise<void> {
    // The row of a container has no place in its key: the key itself is the container's id, and
    // the files go to its top.
    const folder = parseFsNodeKey(target.key) ?? { containerId: target.key, path: "" };
    const isWithin = folder.containerId === containerId;
    const paths = places.map(({ path }) => path);
    // Paths of another container can look the same without meaning the same folder, so they are
    // compared only within one.
    const moving = isWithin ? paths.filter((path) => canMoveWithin(path, folder.path)) : paths;
    const moves = await this.free(moving, folder);
    if (moves.size === 0) return;
    const { changes, expansion } = this.tree;
    if (isWithin) {
      expansion.expand(target.key);
      const refusals = await changes.move(containerId, moves);
      for (const text of refusalTexts(refusals)) this.runtime.toast.error(text);
      return;
    }
    const operation = await this.askOperation([...moves.keys()]);
    if (!operation) return;
    // Opened only after the answer, so that a dismissed question leaves the tree as it was.
    expansion.expand(target.key);
    await this.transfer(operation, containerId, [...moves.keys()], folder);
  }

  private async transfer(
    operation: "move" | "copy",
    containerId: string,
    paths: readonly string[],
    folder: FsPlace,
  ): Promise<void> {
    const refusals = await this.tree.changes.transfer(operation, containerId, paths, folder);
    // It may have taken an hour, and who has waited for it be elsewhere.
    for (const message of refusalTexts(refusals))
      tellUser(this.runtime, { type: "error", message });
  }

  /** Paths whose names are free in the folder, with the new ones. */
  private async free(paths: readonly string[], folder: FsPlace): Promise<Map<string, string>> {
    const asked = paths.map(lastPathSegment);
    const known = await this.runtime.fs.findTaken(folder.containerId, folder.path, asked);
    // A set of its own, since it also grows with the names that this drop itself uses up.
    const names = new Set(known.keys());
    const moves = new Map<string, string>();
    const taken: string[] = [];
    for (const path of paths) {
      const name = lastPathSegment(path);
      if (names.has(name)) taken.push(name);
      else moves.set(path, joinFsPath(folder.path, name));
      // Two dragged files can share a name: of "a/x.txt" and "b/x.txt" the first gets the place in
      // the folder, and the second is reported as taken.
      names.add(name);
    }
    if (taken.length > 0) this.runtime.toast.error(takenText(taken));
    return moves;
  }

  /**
   * Answers null when the user picks nothing, or when another question takes the place of this
   * one. Then nothing may be moved.
   */
  private async askOperation(paths: readonly string[]): Promise<"move" | "copy" | null> {
    const name = lastPathSegment(paths[0] ?? "");
    const count = paths.length;
    const answer = await this.tree.dropQuestion.ask({
      title: count > 1 ? t`Move or copy ${count} items?` : t`Move or copy "${name}"?`,
      options: [
        { id: "move", label: t`Move`, sublabel: t`Remove from source`, iconName: "arrow-right" },
        { id: "copy", label: t`Copy`, sublabel: t`Keep original`, iconName: "copy" },
      ],
    });
    return answer as "move" | "copy" | null;
  }
}

/**
 * Groups the refused paths by reason, so that ten files refused for the same one give a single
 * text with ten names.
 */
function refusalTexts(refusals: Refusals): string[] {
  const byReason = grouped([...refusals], ([, reason]) => reason);
  return Array.from(byReason, ([reason, ofReason]) => {
    const names = ofReason.map(([path]) => lastPathSegment(path));
    // The folder may never have been opened here, or others have just put something into it.
    const isTaken = reason === nameTakenText;
    return isTaken ? takenText(names) : `${quoted(names)}: ${codeText(reason)}`;
  });
}

/** Not into itself, nor to where it is. */
function canMoveWithin(path: string, folder: string): boolean {
  // The slashes at the end keep whole names apart: "a/b" can't go into "a/b/c", but may go into
  // "a/bc".
  return !`${folder}/`.startsWith(`${path}/`) && splitFsPath(path).dirPath !== folder;
}
