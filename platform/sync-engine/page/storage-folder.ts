/** All database files lie below this folder of the page's private storage, each in one of its own. */
const rootFolder = "sync-engine";

/** The path of a database's folder, as the pool of access handles takes it. */
export function storageFolder(dbFilename: string): string {
  return `${rootFolder}/${dbFilename}`;
}

export async function deleteStorageFolder(dbFilename: string): Promise<void> {
  const storage = await navigator.storage.getDirectory();
  const root = await storage.getDirectoryHandle(rootFolder, { create: true });
  try {
    await root.removeEntry(dbFilename, { recursive: true });
  } catch (error) {
    if ((error as DOMException).name !== "NotFoundError") throw error;
  }
}
