import type { AppRuntime } from "../app-runtime.ts";

/**
 * Takes from the storages of this device what they keep of a user who leaves it: all that is unsent, and the
 * lists of tabs with the titles of conversations. Their keys name the user; those of open folders only a space.
 */
export async function forgetUser(runtime: AppRuntime, userId: string): Promise<void> {
  const { baseStorage, recents, send, storage, windows } = runtime;
  await send.forgetUnsent(userId);
  recents.forget(userId);
  void windows.forgetClosed(userId);
  for (const kept of [storage, baseStorage]) {
    for (const key of kept.keys()) {
      if (key.includes(userId) || key.includes(":drive-tree:")) kept.remove(key);
    }
  }
}
