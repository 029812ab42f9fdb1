/*
 * Shows the recently visited pages with a menu for each, and below them the ways to the full
 * history and to clearing it. The list and the total come from the history store, and the actions
 * go back to it, so the section keeps no copy of the pages.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import type { VisitedPage } from "#shared/runtime/browser/browser-settings-stores.ts";
import type { HistoryAction } from "#shared/runtime/browser/history/browser-history-store.ts";
import { linkHostname } from "#shared/url/web-address.ts";
import { OutlineButton } from "../../../components/button/button.tsx";
import { Favicon } from "../../../components/icon/favicon.tsx";
import { Card } from "../../../components/page/card.ts";
import { InfoCallout } from "../../../components/page/info.tsx";
import { ListRowSubtitle, ListRowText, ListRowTitle } from "../../../components/page/list-row.tsx";
import { Tooltip } from "../../../components/tooltip/tooltip.tsx";
import { ClearHistoryMenu, visitedPageItems } from "../../../tabs/browser-lists/history-menus.tsx";
import { RowIcon, RowMenu } from "../row-parts.tsx";
import { Section, SettingRow } from "../section.tsx";
import { useBrowserSettings } from "./browser-settings-context.ts";
import { SectionButtons } from "./section-buttons.ts";

export const BrowserHistorySettings = observer(function BrowserHistorySettings() {
  const stores = useBrowserSettings();
  // The total counts more than the rows drawn here, so the description may name a larger number
  // than the list shows. At zero it leaves the number out.
  const { recentUrls, totalUrlCount } = stores.browserHistory;
  const openHistory = () =>
    stores.panes.navigation.openResource({ config: { type: "browser-history" } });
  // Clearing is offered while there are pages in the list. Opening the history depends on the
  // window alone, so that button can stand below an empty list.
  return (
    <Section
      title={t`History`}
      description={
        totalUrlCount > 0
          ? t`Recently visited pages across this space (${totalUrlCount} pages).`
          : t`Recently visited pages across this space.`
      }
    >
      {recentUrls.length > 0 ? (
        <Card>
          {recentUrls.map((page) => (
            <PageRow key={page.id} page={page} />
          ))}
        </Card>
      ) : (
        <InfoCallout>{t`No browsing history yet.`}</InfoCallout>
      )}
      <SectionButtons>
        {stores.canOpenTab("browser-history") && (
          <OutlineButton onClick={openHistory}>{t`Open history`}</OutlineButton>
        )}
        {recentUrls.length > 0 && (
          <ClearHistoryMenu onClear={(range) => stores.browserHistory.handleClearHistory(range)} />
        )}
      </SectionButtons>
    </Section>
  );
});

function PageRow({ page }: { page: VisitedPage }) {
  const { browserHistory } = useBrowserSettings();
  const { url } = page;
  // A page with an empty title goes by its host name, and by its full address if that is empty
  // too. The same name serves the row's label and its menu.
  const title = page.title || linkHostname(url) || url;
  // The menu entries don't wait for the outcome. The empty catch keeps a failed action from
  // surfacing as an unhandled rejection, and the row shows no message for it.
  const act = (action: HistoryAction) => {
    browserHistory.handleRowAction(action, page).catch(() => {});
  };
  return (
    <SettingRow role="group" aria-label={title}>
      <RowIcon>
        <Favicon url={url} size={12} />
      </RowIcon>
      <Tooltip content={url} side="bottom" align="start">
        <ListRowText>
          <ListRowTitle>{title}</ListRowTitle>
          <ListRowSubtitle>{url}</ListRowSubtitle>
        </ListRowText>
      </Tooltip>
      <RowMenu name={title}>{visitedPageItems(act)}</RowMenu>
    </SettingRow>
  );
}
