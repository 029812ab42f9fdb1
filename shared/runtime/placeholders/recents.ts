import { EmptyModule } from "../runtime-module.ts";
import type { RecentItem } from "../thread/context/tab-context.ts";

export class RecentsPlaceholder extends EmptyModule {
  readonly items: readonly RecentItem[] = [];
}
