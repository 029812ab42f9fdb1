import { t } from "@lingui/core/macro";
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { translate } from "#shared/locale/i18n.ts";
import type { VisitedPage } from "#shared/runtime/browser/browser-settings-stores.ts";
import {
  HISTORY_CLEAR_RANGES,
  type HistoryRange,
  historyClearRange,
} from "#shared/runtime/browser/history-ranges.ts";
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
  const { browserHistory, panes } = useBrowserSettings();
  const { recentUrls, totalUrlCount } = browserHistory;
  const [asked, setAsked] = useState<HistoryRange | null>(null);
  const openHistory = () => panes.navigation.openResource({ config: { type: "browser-history" } });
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
        <OutlineButton onClick={openHistory}>{t`Open history`}</OutlineButton>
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
  const { browserHistory, toast } = useBrowserSettings();
  const [isClearing, setClearing] = useState(false);
  const label = HISTORY_CLEAR_RANGES.find(({ key }) => key === range)?.label;
  const clearLabel = label ? translate(label) : "";
  const clear = async () => {
    setClearing(true);
    try {
      const { from, to } = historyClearRange(range, Date.now());
      await browserHistory.clearHistory(from, to);
    } catch {
      return setClearing(false);
    }
    onClose();
    toast.success(range === "all" ? t`All browsing history cleared` : t`History cleared`);
  };
  return (
    <ConfirmPrompt
      danger
      loading={isClearing}
      title={t`Clear browsing history`}
      description={t`Delete all browsing history from "${clearLabel}"? This cannot be undone.`}
      confirmLabel={t`Clear history`}
      onConfirm={() => void clear()}
      onCancel={onClose}
    />
  );
}

function PageRow({ page }: { page: VisitedPage }) {
  const stores = useBrowserSettings();
  const { browser, browserHistory, toast } = stores;
  const { id, url } = page;
  const title = page.title || linkHostname(url) || url;
  const copy = () => {
    stores.copyToClipboard(url);
    toast.success(t`Copied URL`);
  };
  const remove = () =>
    browserHistory.deleteUrl(id).then(
      () => toast.success(t`Removed from history`),
      () => {},
    );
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
        <BrowserMenuItem onSelect={() => void browser.openUrl({ url, title })}>
          {t`Open in new tab`}
        </BrowserMenuItem>
        <BrowserMenuItem onSelect={copy}>{t`Copy URL`}</BrowserMenuItem>
        <BrowserMenuSeparator />
        <BrowserMenuItem onSelect={() => void remove()}>{t`Remove from history`}</BrowserMenuItem>
      </RowMenu>
    </SettingRow>
  );
}
