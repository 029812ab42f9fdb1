import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import { PanelText } from "../../panel-text.ts";
import { PageNotice } from "../page-notice.tsx";

/** What a tab shows before it has a page. */
export const EmptyPage = observer(function EmptyPage({ tab }: { tab: BrowserTab }) {
  if (!tab.isEmptyPage) return null;
  return (
    <PageNotice>
      <PanelText>{t`Type an address, or what you are looking for.`}</PanelText>
    </PageNotice>
  );
});
