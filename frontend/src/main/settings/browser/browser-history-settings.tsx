import { t } from "@lingui/core/macro";
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { translate } from "#shared/locale/i18n.ts";
import type { VisitedPage } from "#shared/runtime/browser/browser-settings-stores.ts";
import type { HistoryAction } from "#shared/runtime/browser/history/browser-history-store.ts";
import {
  HISTORY_CLEAR_RANGES,
  type HistoryRange,
} from "#shared/runtime/browser/history/history-ranges.ts";
import { failureText } from "#shared/runtime/ground/api/failure-text.ts";
import { linkHostname } from "#shared/url/link-checks.ts";
import { OutlineButton } from "../../../components/button/button.tsx";
import { Favicon } from "../../../components/icon/favicon.tsx";
import {
  BrowserDropdownMenu,
  BrowserDropdownMenuContent,
  BrowserDropdownMenuTrigger,
} from "../../../components/menu/browser-dropdown-menu.tsx";
import { BrowserMenuItem, BrowserMenuSeparator } from "../../../components/menu/menu-elements.tsx";
import { ConfirmPrompt } from "../../../components/overlay/confirm-prompt.tsx";
import { Card } from "../../../components/page/card.ts";
import { InfoCallout } from "../../../components/page/info.tsx";
import { ListRowSubtitle, ListRowText, ListRowTitle } from "../../../components/page/list-row.tsx";
import { Tooltip } from "../../../components/tooltip/tooltip.tsx";
import { RowIcon, RowMenu } from "../row-parts.tsx";
import { Section, SettingRow } from "../section.tsx";
import { useBrowserSettings } from "./browser-settings-context.ts";
import { SectionButtons } from "./section-buttons.ts";

export const BrowserHistorySettings = observer(function BrowserHistorySettings() {
  const stores = useBrowserSettings();
  const { recentUrls, totalUrlCount } = stores.browserHistory;
  const [asked, setAsked] = useState<HistoryRange | null>(null);
  const openHistory = () =>
    stores.panes.navigation.openResource({ config: { type: "browser-history" } });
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
        {recentUrls.length > 0 && <ClearMenu onChoose={setAsked} />}
      </SectionButtons>
      {asked && <ClearPrompt range={asked} onClose={() => setAsked(null)} />}
    </Section>
  );
});

function ClearMenu({ onChoose }: { onChoose(range: HistoryRange): void }) {
  return (
    <BrowserDropdownMenu align="start" width={180}>
      <BrowserDropdownMenuTrigger>
        <OutlineButton right={<CaretDownIcon size={12} />}>{t`Clear browsing data`}</OutlineButton>
      </BrowserDropdownMenuTrigger>
      <BrowserDropdownMenuContent>
        {HISTORY_CLEAR_RANGES.map(({ key, label }) => (
          <BrowserMenuItem key={key} onSelect={() => onChoose(key)}>
            {translate(label)}
          </BrowserMenuItem>
        ))}
      </BrowserDropdownMenuContent>
    </BrowserDropdownMenu>
  );
}

/** Stays open after a failure, to be tried again. */
function ClearPrompt({ range, onClose }: { range: HistoryRange; onClose(): void }) {
  const { browserHistory } = useBrowserSettings();
  const [isClearing, setClearing] = useState(false);
  const [failure, setFailure] = useState<string>();
  const label = HISTORY_CLEAR_RANGES.find(({ key }) => key === range)?.label;
  const clearLabel = label ? translate(label) : "";
  const clear = async () => {
    setClearing(true);
    try {
      await browserHistory.handleClearHistory(range);
      onClose();
    } catch (error) {
      setFailure(failureText(error));
      setClearing(false);
    }
  };
  return (
    <ConfirmPrompt
      danger
      loading={isClearing}
      failure={failure}
      title={t`Clear browsing history`}
      description={t`Delete all browsing history from "${clearLabel}"? This cannot be undone.`}
      confirmLabel={t`Clear history`}
      onConfirm={() => void clear()}
      onCancel={onClose}
    />
  );
}

function PageRow({ page }: { page: VisitedPage }) {
  const { browserHistory } = useBrowserSettings();
  const { url } = page;
  const title = page.title || linkHostname(url) || url;
  const act = (action: HistoryAction) => () => {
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
      <RowMenu name={title}>
        <BrowserMenuItem onSelect={act("open-new-tab")}>{t`Open in new tab`}</BrowserMenuItem>
        <BrowserMenuItem onSelect={act("copy-url")}>{t`Copy URL`}</BrowserMenuItem>
        <BrowserMenuSeparator />
        <BrowserMenuItem onSelect={act("remove")}>{t`Remove from history`}</BrowserMenuItem>
      </RowMenu>
    </SettingRow>
  );
}
