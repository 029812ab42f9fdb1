/*
 * Lists the visited pages with search, selection and deletion, and loads more as the end comes
 * near. All parts share the one `history` store of the window: the buttons, the rows and the
 * keyboard shortcuts read and change the same selection. The store is told when the list is
 * mounted and unmounted. Rows pass through GroupedRows, so just those in view exist, and what a
 * row remembers is lost when it scrolls away.
 */
import { t } from "@lingui/core/macro";
import { CheckCircleIcon } from "@phosphor-icons/react/CheckCircle";
import { observer } from "mobx-react-lite";
import { type MouseEvent, useDeferredValue, useEffect, useRef, useState } from "react";
import styled from "styled-components";
import type { BrowserHistoryStore } from "#shared/runtime/browser/history/browser-history-store.ts";
import type { HistoryRow } from "#shared/runtime/browser/history/visited-pages.ts";
import { linkHostname } from "#shared/url/web-address.ts";
import { OutlineButton } from "../../components/button/button.tsx";
import { PassingButton } from "../../components/button/passing-button.tsx";
import { Favicon } from "../../components/icon/favicon.tsx";
import { ContextMenuTrigger } from "../../components/menu/native-menu-triggers.tsx";
import { OptionsMenu } from "../../components/menu/options-menu.tsx";
import { ListRowText } from "../../components/page/list-row.tsx";
import { rowActionsHostClass } from "../../components/row-actions/row-action-button.tsx";
import { RowSelectionToggle } from "../../components/row-actions/row-selection-toggle.tsx";
import {
  routeSelectionClick,
  useSelectionShortcuts,
} from "../../components/shortcut/selection-shortcuts.ts";
import { Spinner } from "../../components/spinner/spinner.tsx";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import { useFocusNeighbor } from "../../components/use-focus-neighbor.ts";
import { runtime } from "../../runtime.ts";
import { GroupedRows } from "./grouped-rows.tsx";
import { ClearHistoryMenu, visitedPageItems } from "./history-menus.tsx";
import { EmptyList, ListPage } from "./list-page.tsx";
import { ListRow, RowButtons, RowSubtitle, RowTitle } from "./list-row.tsx";

/**
 * Sets the CSS height of a row and the scroll arithmetic of GroupedRows, so it must stay one value
 * for both.
 */
const rowHeight = 44;
const menuButtonWidth = 28;
/** How near to the end of the list more is loaded. */
const loadAheadPx = 200;

const HistoryRowFrame = styled(ListRow)`
  height: ${rowHeight}px;
`;

/** Only a window with web pages opens this tab, and it has the whole history. */
const { browserHistory: history } = runtime as typeof runtime & {
  /**
   * Read once, when this module loads; the cast changes types and checks nothing at runtime.
   */
  browserHistory: BrowserHistoryStore;
};

/**
 * A function, so the shortcuts get the ids that match the search at the moment of a key press, not
 * those of an earlier render.
 */
const listedIds = () => history.filteredUrls.map(({ id }) => id);

export const HistoryList = observer(function HistoryList({ tabId }: { tabId: string }) {
  // Shortcuts work just in the active pane, so a history list beside it doesn't answer the same
  // keys.
  const isActive = runtime.panes.isActivePaneTab(tabId);
  const { selection } = history;

  // The two calls form a pair: what is entered on mount is left on unmount.
  useEffect(() => {
    history.enterHistoryPage();
    return () => history.leaveHistoryPage();
  }, []);
  useSelectionShortcuts({ selection, getVisibleIds: listedIds, enabled: isActive });

  return (
    <ListPage
      tabId={tabId}
      title={t`History`}
      buttons={<HistoryButtons />}
      searchHint={t`Search history…`}
      store={history}
      selection={selection}
    >
      <PageRows />
    </ListPage>
  );
});

const HistoryButtons = observer(function HistoryButtons() {
  // As soon as something is selected, "Delete" takes the place of the menu that clears history by
  // range, so the two aren't offered together.
  const { allVisibleSelected, selectButtonLabel, selectedCount, totalUrlCount } = history;
  return (
    <>
      {totalUrlCount > 0 && (
        <OutlineButton
          left={<CheckCircleIcon size={14} weight={allVisibleSelected ? "fill" : "regular"} />}
          onClick={() => history.toggleSelectAll()}
        >
          {selectButtonLabel}
        </OutlineButton>
      )}
      {selectedCount > 0 ? (
        <PassingButton $variant="danger" onClick={() => void history.handleDeleteSelected()}>
          {t`Delete`}
        </PassingButton>
      ) : (
        <ClearHistoryMenu onClear={(range) => history.handleClearHistory(range)} />
      )}
    </>
  );
});

const PageRows = observer(function PageRows() {
  const scroller = useRef<HTMLDivElement>(null);
  const { hasMore, isLoadingMore, searchQuery, selectedCount, totalUrlCount } = history;
  // A letter in the search is painted first.
  const items = useDeferredValue(history.flatItems);

  // Runs on scroll and after each render of this component. While nothing is listed there is no
  // scroller, which counts as near the end, so a search without a hit keeps loading until one
  // comes or `hasMore` turns false. `isLoadingMore` prevents a second load beside a running one.
  const loadAhead = () => {
    const list = scroller.current;
    // Compares what is left below the view: 2000 - 1250 - 600 = 150px is less than 200, so more is
    // loaded.
    const isNearEnd = !list || list.scrollHeight - list.scrollTop - list.clientHeight < loadAheadPx;
    if (isNearEnd && hasMore && !isLoadingMore) void history.loadMore();
  };
  // What has come may not have filled the list.
  useEffect(loadAhead);

  if (items.length === 0) {
    // An empty list isn't final while more can be loaded for a search or while the store counts
    // any pages. The spinner stands there until then, in place of a text that might soon be
    // untrue.
    const mayCome = hasMore && (searchQuery.trim() !== "" || totalUrlCount > 0);
    if (mayCome) return <EmptyList>{<Spinner size={16} />}</EmptyList>;
    return (
      <EmptyList>{searchQuery ? t`No results found.` : t`No browsing history yet.`}</EmptyList>
    );
  }

  const label = t`Remove ${selectedCount} selected from history`;
  const menu = [{ type: "item", id: "remove", label }] as const;
  // With nothing selected the menu would offer to remove 0 pages, so the event's default is
  // prevented.
  const refuseEmptyMenu = (event: MouseEvent) => selectedCount === 0 && event.preventDefault();
  return (
    <ContextMenuTrigger items={menu} onSelect={() => void history.handleDeleteSelected()}>
      <GroupedRows
        ref={scroller}
        items={items}
        rowHeight={rowHeight}
        onScroll={loadAhead}
        onContextMenu={refuseEmptyMenu}
      >
        {({ key, url }) => <PageRow key={key} page={url} />}
      </GroupedRows>
    </ContextMenuTrigger>
  );
});

/**
 * A click on the row toggles its selection, and the options menu is made when the pointer or the
 * focus first gets there. Its room is reserved from the start by a minimum width, so the title
 * doesn't shift when it appears.
 */
const PageRow = observer(function PageRow({ page }: { page: HistoryRow }) {
  const { id, url, favicon_url } = page;
  const { selection } = history;
  // A quick scroll makes no menus.
  const [isReached, setReached] = useState(false);
  const reach = () => setReached(true);
  // Becomes undefined instead of false for the data attribute, because React would write "false"
  // and a selector for the bare attribute would still match.
  const isSelected = selection.isSelected(id);
  // An empty title falls back to the host name, and that to the whole url, so the row has a name
  // for screen readers too.
  const title = page.title || linkHostname(url) || url;
  const options = useRef<HTMLButtonElement>(null);
  useFocusNeighbor(options, "button");
  return (
    <HistoryRowFrame
      className={rowActionsHostClass}
      role="group"
      aria-label={title}
      data-selected={isSelected || undefined}
      onPointerEnter={reach}
      onFocus={reach}
      onClick={(event) =>
        routeSelectionClick(selection, id, event, { plainClickBehavior: "toggle" })
      }
    >
      <RowSelectionToggle
        icon={<Favicon url={url} faviconUrl={favicon_url} />}
        selected={isSelected}
        aria-label={t`Select ${title}`}
        onToggle={() => history.toggleSelection(id)}
      />
      <Tooltip content={url} side="bottom" align="start">
        <ListRowText>
          <RowTitle>{title}</RowTitle>
          <RowSubtitle>{url}</RowSubtitle>
        </ListRowText>
      </Tooltip>
      <RowButtons style={{ minWidth: menuButtonWidth }}>
        {isReached && (
          <OptionsMenu ref={options} $variant="plain" label={t`Options for ${title}`} width={190}>
            {visitedPageItems((action) => void history.handleRowAction(action, page))}
          </OptionsMenu>
        )}
      </RowButtons>
    </HistoryRowFrame>
  );
});
