import { t } from "@lingui/core/macro";
import type { AppRuntime } from "../../../app-runtime.ts";
import { tellOfUnplacedFiles } from "../../unplaced-files.ts";
import type { DriveItem } from "../drive-items.ts";
import { type FsPlace, parseFsNodeKey } from "../node-keys.ts";
import type { RowTree } from "../tree/row-tree.ts";
import { type DropFolder, isFolderOfItems } from "./drop-target.ts";

/** With all that lies in folders. What is no file stands by its path. */
export interface DroppedContent {
  files: File[];
  emptyFolders: string[];
  unreadable: string[];
}

/** What was dropped from another program. */
export interface DroppedFiles {
  /** Of a folder that was dropped alone. */
  folderName: string | null;
  /** Where that lies on this device; null where nobody can tell. */
  folderPath: string | null;
  read(): Promise<DroppedContent>;
}

/** Copies dropped files into a container, or connects a folder. Those that are dropped beside all rows go into "Files". */
export class FileDrops {
  constructor(
    private readonly runtime: AppRuntime,
    private readonly tree: RowTree,
  ) {}

  async take(dropped: DroppedFiles, target: DropFolder | null): Promise<void> {
    const { toast } = this.runtime;
    const { folderName, folderPath, read } = dropped;
    if (!target) return tellOfUnplacedFiles(this.runtime);
    const isElsewhere = isFolderOfItems(target);
    if (folderName !== null) {
      const answer = await this.askAbout(folderName, folderPath !== null);
      if (answer === "connect" && folderPath) return this.tree.mounts.connect(folderPath);
      if (answer === null) return;
    } else if (isElsewhere && !(await this.askForStorage(target))) return;
    const place = this.placeOf(isElsewhere ? "root" : target);
    if (!place) return void toast.error(t`No storage container found`);
    const { files, ...others } = await read();
    const { emptyFolders, unreadable } = others;
    const isEmpty = emptyFolders.every((path) => path === folderName);
    if (files.length + unreadable.length === 0 && isEmpty) {
      return void toast.error(t`Folder is empty or could not be read`);
    }
    await this.tree.uploads.upload(files, place, others);
  }

  private placeOf(target: DropFolder): FsPlace | null {
    if (target !== "root") {
      return parseFsNodeKey(target.key) ?? { containerId: target.key, path: "" };
    }
    const { storage } = this;
    return storage ? { containerId: storage.id, path: "" } : null;
  }

  /** The storage that every space has. */
  private get storage(): DriveItem | undefined {
    return this.tree.items.items.find(({ isManaged }) => isManaged);
  }

  /** Whether files may go into "Files", as the folder takes none. */
  private async askForStorage(target: DropFolder): Promise<boolean> {
    const folder = target === "root" ? "" : target.node.name;
    const storage = this.storage?.name ?? "";
    const put = {
      id: "put",
      label: t`Put into "${storage}"`,
      sublabel: t`Files lie in storages and connected folders`,
      iconName: "copy",
    };
    const title = t`"${folder}" can't hold files`;
    return (await this.tree.dropQuestion.ask({ title, options: [put] })) !== null;
  }

  /** Also when it can only be copied: it may hold far more than the user thinks of. */
  private askAbout(folderName: string, canConnect: boolean): Promise<string | null> {
    const connect = {
      id: "connect",
      label: t`Connect folder`,
      sublabel: t`Mount as a linked local folder`,
      iconName: "link",
    };
    const copy = {
      id: "copy",
      label: t`Copy folder`,
      sublabel: t`Upload folder and its files into Drive`,
      iconName: "copy",
    };
    return this.tree.dropQuestion.ask({
      title: t`"${folderName}": connect or copy?`,
      options: canConnect ? [connect, copy] : [copy],
    });
  }
}
