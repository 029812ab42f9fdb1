/*
 * Lays out a searchable list tab: a title with buttons, a search field, and the list that the
 * caller passes as children. Typed text is held in local state first, so the field answers at
 * once, and moves to the store after the next paint. From then on the store is again the source of
 * what the field shows. Escape works in two steps, first on the selection and then on the search.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { type ReactNode, useEffect, useRef, useState } from "react";
import styled from "styled-components";
import type { SelectionModel } from "#shared/runtime/ground/stores/selection-model.ts";
import { SearchField } from "../../components/form/search-field.tsx";
import { PageTitle } from "../../components/page/page-text.ts";
import { useShortcut } from "../../components/shortcut/use-shortcut.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { runtime } from "../../runtime.ts";
import { useTabKeyboard } from "../use-tab-keyboard.ts";

/** Keeps the lines short in a wide pane, while the whole of it scrolls. */
export const pageInset = "max(24px, 50cqw - 440px)";

/**
 * Being an inline-size container is what gives the cqw unit in pageInset its meaning: 50cqw is
 * half the width of this section, not of the window. At 1200px the inset is 600 - 440 = 160px, and
 * below 928px it stays at 24px.
 */
const Page = styled.section`
  display: flex;
  flex: 1;
  flex-direction: column;
  min-height: 0;
  container-type: inline-size;
`;

const Top = styled.header`
  display: flex;
  flex: none;
  flex-direction: column;
  gap: ${spacing.xl}px;
  padding: 32px ${pageInset} ${spacing.lg}px;
`;

export const TitleRow = styled.div`
  display: flex;
  flex-wrap: wrap;
  align-items: center;
  justify-content: flex-end;
  gap: ${spacing.md}px;
  min-height: 32px;

  h2 {
    margin-right: auto;
  }
`;

export const EmptyList = styled.div`
  display: flex;
  flex: 1;
  justify-content: center;
  padding: 48px 24px;
  color: var(--text-muted);
  font-size: ${fontSizes.body}px;
`;

interface ListPageProps {
  tabId: string;
  title: string;
  /** Stand beside the title. */
  buttons: ReactNode;
  searchHint: string;
  /**
   * Has to be the same object from render to render, because a new one empties the search through
   * the effect below.
   */
  store: { searchQuery: string; setSearchQuery(text: string): void };
  /** Escape drops it before the search. */
  selection?: SelectionModel;
  children: ReactNode;
}

/** A list that can be searched. The search field has the keyboard whenever the user comes to the tab. */
export const ListPage = observer(function ListPage(props: ListPageProps) {
  const { tabId, title, buttons, searchHint, store, selection, children } = props;
  const searchField = useRef<HTMLInputElement>(null);
  const isActive = runtime.panes.isActivePaneTab(tabId);
  useTabKeyboard(tabId, isActive, () => searchField.current?.focus());

  // A query left in the store from an earlier visit would otherwise still filter the list when the
  // page mounts.
  useEffect(() => store.setSearchQuery(""), [store]);

  /** What the store does not know yet: a long list is searched once the letter is painted. */
  const [typed, setTyped] = useState<string | null>(null);
  // An empty string counts as typed text here, so a field that was just emptied does not fall back
  // to the store's old query.
  const query = typed ?? store.searchQuery;
  useEffect(() => {
    if (typed === null) return;
    // The returned cancel function is the effect's cleanup. When "ab" follows "a" before the
    // paint, the run for "a" is dropped and the store searches once, for "ab".
    return afterPaint(() => {
      // The store gets the text before the local copy is dropped, so the field does not jump back
      // to the previous query.
      store.setSearchQuery(typed);
      setTyped(null);
    });
  }, [store, typed]);

  // Returns false when the tab is not the active one or there is nothing to drop. With both a
  // selection and a query, the first Escape clears the selection and the second one the query.
  const dropSearch = () => {
    if (!isActive) return false;
    if (selection?.hasSelection) return selection.clear();
    if (!query) return false;
    // Takes the same way as typing: the field is empty at once, and the store follows after the
    // paint.
    setTyped("");
  };
  const searchKey = { name: t`Clear search`, global: true };
  useShortcut("Escape", dropSearch, searchKey, [isActive, query, selection]);

  return (
    <Page aria-label={title} data-allow-shell-tab-focus="true">
      <Top>
        <TitleRow>
          <PageTitle>{title}</PageTitle>
          {buttons}
        </TitleRow>
        <SearchField ref={searchField} value={query} placeholder={searchHint} onChange={setTyped} />
      </Top>
      {children}
    </Page>
  );
});

/**
 * An animation frame callback runs before the browser paints, so the work waits for a timeout set
 * inside it. The returned function cancels whichever of the two is pending; clearing a timer that
 * was not set yet does nothing.
 */
function afterPaint(run: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const frame = requestAnimationFrame(() => {
    timer = setTimeout(run);
  });
  return () => {
    cancelAnimationFrame(frame);
    clearTimeout(timer);
  };
}
