/*
 * What one drag carries; `"pin" in items` tells the two apart.
 */
import type { OpenTab } from "#shared/runtime/workspace/tabs/open-tab.ts";
import type { PinnedItem } from "#shared/runtime/workspace/tabs/pins/pinned-item.ts";

export type DraggedItems = { pin: PinnedItem } | { tabs: readonly OpenTab[] };
