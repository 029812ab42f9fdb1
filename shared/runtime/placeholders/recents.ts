/*
 * Lists no recent items; recording a tab does nothing, so the list stays empty.
 */
import { EmptyModule } from "../runtime-module.ts";
import type { OpenTab } from "../tabs/open-tab.ts";
import type { RecentItem } from "../thread/context/tab-context.ts";

export class RecentsPlaceholder extends EmptyModule {
  readonly items: readonly RecentItem[] = [];

  recordTab(_tab: OpenTab) {}
}
