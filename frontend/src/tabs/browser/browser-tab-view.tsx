import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useCallback, useEffect, useLayoutEffect, useRef } from "react";
import styled from "styled-components";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import { useFindBar } from "../../components/find/use-find-bar.ts";
import { runtime } from "../../runtime.ts";
import { bindNativeView } from "../native-view/bind-native-view.ts";
import { BookmarksBar } from "./bookmarks-bar/bookmarks-bar.tsx";
import { EmptyPage } from "./empty-page/empty-page.tsx";
import { PageError } from "./page-error.tsx";
import { ChallengeBanner } from "./strips/challenge-banner.tsx";
import { BrowserToolbar } from "./toolbar/browser-toolbar.tsx";

const Page = styled.div`
  display: flex;
  flex: 1;
  flex-direction: column;
  min-height: 0;
`;

const Content = styled.div`
  position: relative;
  flex: 1;
  min-height: 0;
  outline: none;
`;

/** The page itself lies above it. */
const Place = styled.div`
  position: absolute;
  inset: 0;

  &[aria-hidden="true"] {
    visibility: hidden;
  }
`;

export const BrowserTabView = observer(function BrowserTabView({ tab }: { tab: BrowserTab }) {
  const { browserTabId, page } = tab;
  const { browser, panes } = runtime;
  const place = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const isShown = panes.isTabShown(tab.id);
  const takesKeys = () => isShown && panes.isActivePaneTab(tab.id);
  useEffect(() => {
    if (!isShown) tab.closeAllPanels();
  }, [isShown, tab]);
  useFindBar(tab, { boxRef: place, name: t`Find in page`, takesKeys, isShown });
  useLayoutEffect(() => {
    const view = browser.ensureBrowserTab(browserTabId);
    if (!view || !place.current) return;
    void view.open();
    return bindNativeView(place.current, view);
  }, [browserTabId]);

  const leave = useCallback(() => content.current?.focus(), []);

  return (
    <Page>
      {browser.htmlFullScreenTabId !== browserTabId && (
        <>
          <BrowserToolbar tab={tab} onLeave={leave} />
          <BookmarksBar incognito={tab.incognito} onOpen={leave} />
          <ChallengeBanner browserTabId={browserTabId} />
        </>
      )}
      {/* Has the letters until the page itself has the keyboard. */}
      <Content
        ref={content}
        tabIndex={-1}
        data-web-page={tab.showsPage || page.isLoading || undefined}
        onBlur={({ currentTarget }) => currentTarget.blur()}
      >
        <Place ref={place} data-webcontents-host="" aria-hidden={!tab.showsPage} />
        <PageError tab={tab} />
        <EmptyPage tab={tab} onLeave={leave} />
      </Content>
    </Page>
  );
});
