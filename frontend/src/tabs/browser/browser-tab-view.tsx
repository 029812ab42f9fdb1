/*
 * Lays out one browser tab: the browser controls on top, and below them the page area with an
 * optional extension side panel beside it. Two kinds of full screen, one asked for by a page and
 * one of the window, decide which of these are mounted. The toolbar, the bookmarks bar and the
 * hanging banner all get the same callback, which moves the keyboard from the controls to the page
 * area.
 */
import { observer } from "mobx-react-lite";
import { useCallback, useRef } from "react";
import styled from "styled-components";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import { onDemand } from "../../components/on-demand.tsx";
import { runtime } from "../../runtime.ts";
import { BookmarksBar } from "./bookmarks-bar/bookmarks-bar.tsx";
import { PageArea } from "./page-area.tsx";
import { ChallengeBanner } from "./strips/challenge-banner.tsx";
import { HangingBanner } from "./strips/hanging-banner.tsx";
import { BrowserToolbar } from "./toolbar/browser-toolbar.tsx";
import { usePageKeys } from "./use-page-keys.ts";

const View = styled.div`
  display: flex;
  flex: 1;
  flex-direction: column;
  min-height: 0;
  background: var(--browser-frame-bg);

  &[data-full-screen="true"] {
    background: black;
  }
`;

const ExtensionInstallPrompt = onDemand(
  async () =>
    (await import("./toolbar/extensions/extension-install-prompt.tsx")).ExtensionInstallPrompt,
);

const PasswordManagerNudge = onDemand(
  async () => (await import("./strips/password-manager-nudge.tsx")).PasswordManagerNudge,
  () => true,
);

const ExtensionSidePanelHost = onDemand(
  async () => (await import("./extension-side-panel-host.tsx")).ExtensionSidePanelHost,
);

/** What lies above a page is as wide as that, and ends where it begins. */
const Chrome = styled.div`
  flex: none;
  border-bottom: 1px solid var(--border);
  background: var(--browser-frame-bg);

  /* Tab leads from the address to all of them. */
  #root & button:focus-visible {
    outline: 2px solid var(--blue);
    outline-offset: -2px;
  }
`;

const Below = styled.div`
  display: flex;
  flex: 1;
  min-height: 0;
`;

export const BrowserTabView = observer(function BrowserTabView({ tab }: { tab: BrowserTab }) {
  const { browser, frame } = runtime;
  const view = useRef<HTMLDivElement>(null);
  const page = useRef<HTMLDivElement>(null);
  // The empty dependency list keeps this callback the same over all renders. That works because it
  // reads the ref and the runtime only when it is called.
  const leaveChrome = useCallback(() => {
    const { borrowedKeyboard } = runtime.shortcut;
    page.current?.focus();
    // The selector matches only if the focus really arrived and the area is marked as having a
    // page, shown or loading. On an empty tab the mark is absent, so no wait begins.
    if (!borrowedKeyboard.awaitsPage && page.current?.matches("[data-web-page]:focus"))
      borrowedKeyboard.awaitLeave();
  }, []);
  usePageKeys(tab, view);
  const isPageAlone = browser.htmlFullScreenTabId === tab.browserTabId;
  const { sidePanels } = tab.browser;
  // Stricter than the rule for the controls: focusing the address bar in a full-screen window
  // brings the controls back, but not the side panel.
  const hasRoomBeside = !isPageAlone && !frame.isFullScreen;
  // Who types an address sees it in a full screen too.
  const hasChrome = !isPageAlone && (!frame.isFullScreen || tab.addressBarFocused);
  // Once a page is there, the extensions run.
  const hasExtensions =
    tab.page.isLive && !tab.incognito && tab.browser.extensionActions.length > 0;
  // The install prompt stands outside the controls and the page row, so neither kind of full
  // screen hides it.
  return (
    <View ref={view} data-full-screen={frame.isFullScreen}>
      {hasChrome && (
        <Chrome>
          <BrowserToolbar tab={tab} onLeave={leaveChrome} />
          {hasExtensions && <PasswordManagerNudge />}
          <BookmarksBar incognito={tab.incognito} onOpen={leaveChrome} />
          <ChallengeBanner browserTabId={tab.browserTabId} />
          <HangingBanner tab={tab} onLeave={leaveChrome} />
        </Chrome>
      )}
      <Below>
        <PageArea tab={tab} area={page} />
        {hasRoomBeside && sidePanels?.getOpenSidePanelForTab(tab.browserTabId) && (
          <ExtensionSidePanelHost panels={sidePanels} browserTabId={tab.browserTabId} />
        )}
      </Below>
      {tab.browser.extensionInstallState?.browserTabId === tab.browserTabId && (
        <ExtensionInstallPrompt tab={tab} />
      )}
    </View>
  );
});
