import type {
  DroppedContent,
  DroppedFiles,
} from "#shared/runtime/files/drive/dragging/file-drops.ts";

/** To be called while the browser tells of the drop; it forgets the files right after. */
export function droppedFiles({ files, items }: DataTransfer): DroppedFiles {
  const plain = [...files];
  const entries = [...items]
    .map((item) => item.webkitGetAsEntry())
    .filter((entry) => entry !== null);
  const [first] = entries;
  const isFolder = entries.length === 1 && first?.isDirectory;
  return {
    folderName: isFolder ? first.name : null,
    folderPath: (isFolder && plain[0] && window.tovane?.getPathForFile?.(plain[0])) || null,
    read: async () => {
      // What is dragged out of a web page may have no entry.
      if (entries.length < plain.length) return { files: plain, emptyFolders: [], unreadable: [] };
      const read: DroppedContent = { files: [], emptyFolders: [], unreadable: [] };
      for (const entry of entries) await readInto(read, entry, entry.name);
      return read;
    },
  };
}

async function readInto(read: DroppedContent, entry: FileSystemEntry, path: string): Promise<void> {
  try {
    if (entry.isDirectory) {
      const children = await childrenOf(entry as FileSystemDirectoryEntry);
      if (children.length === 0) read.emptyFolders.push(path);
      for (const child of children) await readInto(read, child, `${path}/${child.name}`);
      return;
    }
    const file = await new Promise<File>((...settle) =>
      (entry as FileSystemFileEntry).file(...settle),
    );
    const { lastModified, type } = file;
    read.files.push(new File([file], path, { lastModified, type }));
  } catch {
    read.unreadable.push(path);
  }
}

/** The browser answers a hundred at a time, and at the end none. */
async function childrenOf(directory: FileSystemDirectoryEntry): Promise<FileSystemEntry[]> {
  const reader = directory.createReader();
  const children: FileSystemEntry[] = [];
  while (true) {
    const next = await new Promise<FileSystemEntry[]>((...settle) => reader.readEntries(...settle));
    if (next.length === 0) return children;
    children.push(...next);
  }
}
