import { EmptyModule } from "../runtime-module.ts";

interface TabReference {
  id: string;
}

export class PanesPlaceholder extends EmptyModule {
  readonly chat: { tab: TabReference | null; focused: boolean } = { tab: null, focused: false };
  readonly activePane: { activeTab: TabReference | null } = { activeTab: null };

  reset() {}

  focusBrowserTab(_browserTabId: string) {}
}
