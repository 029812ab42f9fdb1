import { observer } from "mobx-react-lite";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import { BrowserStartPage } from "./browser-start-page.tsx";
import { IncognitoStartCard } from "./incognito-start-card.tsx";

interface EmptyPageProps {
  tab: BrowserTab;
  /** The page gets the keyboard, and may still be on its way. */
  onLeave(): void;
}

/** What a tab shows before it has a page. */
export const EmptyPage = observer(function EmptyPage({ tab, onLeave }: EmptyPageProps) {
  if (!tab.isEmptyPage) return null;
  return tab.incognito ? <IncognitoStartCard /> : <BrowserStartPage onOpen={onLeave} />;
});
