/*
 * Copies menu items into the runtime of a partition and reports how many were registered. A
 * partition without a runtime gives a refusal, not an exception, and an item whose extension can't
 * be found is skipped without being counted.
 */
import type { Extensions } from "#platform/browser-engine/contract.ts";
import { attempt } from "#shared/attempt.ts";
import type { ExtensionContextMenuItem } from "#shared/types/extension-bridge.ts";

/** Adds the items that the client's page knows to the menus of a partition, and takes none away. */
export function syncExtensionContextMenusIntoRuntime(
  extensions: Extensions,
  partition: string,
  items: ExtensionContextMenuItem[],
) {
  const runtime = attempt(() => extensions.runtimeHandle(partition));
  if (!runtime) return { ok: false, reason: "profile_inactive", registered: 0 };
  let registered = 0;
  for (const item of Array.isArray(items) ? items : []) {
    const { browserExtensionId, id, menuId } = item;
    const extension =
      browserExtensionId &&
      attempt(() => extensions.installedExtension(partition, browserExtensionId));
    if (!extension) continue;
    // Null values are dropped, so such a field is absent for the runtime. The id is written last
    // and falls back to `menuId` when empty.
    const given = Object.entries(item).filter(([, value]) => value !== null);
    const known = { ...Object.fromEntries(given), id: id || menuId };
    runtime.contextMenus.register(extension.extensionId, known);
    registered++;
  }
  return { ok: true, registered };
}
