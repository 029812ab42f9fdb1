import type { BrowserListType, OpenTabOf } from "#shared/runtime/workspace/tabs/open-tab.ts";
import { AdblockList } from "./adblock-list.tsx";
import { DownloadsList } from "./downloads-list.tsx";
import { HistoryList } from "./history-list.tsx";

const lists = {
  "browser-history": HistoryList,
  "browser-downloads": DownloadsList,
  "browser-adblock": AdblockList,
};

/** What the browser remembers. The tab only says which list it is: their stores are of the whole window. */
export function BrowserListView({ tab }: { tab: OpenTabOf<BrowserListType> }) {
  const List = lists[tab.type];
  return <List tabId={tab.id} />;
}
