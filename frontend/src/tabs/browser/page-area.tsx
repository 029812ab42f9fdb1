/*
 * Holds the place over which a tab's web page is drawn, together with the error notice and the
 * empty start view that can stand there instead. The inner place is bound to the tab's native view
 * and also serves the find bar and the password panels. The outer area takes the focus on the
 * page's behalf, and a click on it asks the browser to focus the page itself.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { type MouseEvent, type RefObject, useLayoutEffect, useRef } from "react";
import styled from "styled-components";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import { placeOfPage } from "#shared/runtime/ground/page/writing-place.ts";
import { useFindBar } from "../../components/find/use-find-bar.ts";
import { runtime } from "../../runtime.ts";
import { bindNativeView } from "../native-view/bind-native-view.ts";
import { WayIntoView } from "../native-view/way-into-view.tsx";
import { EmptyPage } from "./empty-page/empty-page.tsx";
import { PageError } from "./page-error.tsx";
import { usePasswordPanels } from "./passwords/use-password-panels.ts";
import { useFocusOnShow } from "./use-focus-on-show.ts";

const Area = styled.div`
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

interface PageAreaProps {
  tab: BrowserTab;
  /** Has the letters until the page itself has the keyboard. */
  area: RefObject<HTMLDivElement | null>;
}

/** The page, or what stands in its place. */
export const PageArea = observer(function PageArea({ tab, area }: PageAreaProps) {
  const { browserTabId, isLoading, showsPage } = tab;
  const { browser, panes, shortcut } = runtime;
  const place = useRef<HTMLDivElement>(null);
  const isShown = panes.isTabShown(tab.id);
  useFocusOnShow(tab, isShown, area);
  // A function, so the active pane is looked up when it is called and not fixed at render.
  const takesKeys = () => isShown && panes.isActivePaneTab(tab.id);
  useFindBar(tab, { boxRef: place, name: t`Find in page`, takesKeys, isShown });
  usePasswordPanels(tab, place);
  useLayoutEffect(() => {
    const view = browser.ensureBrowserTab(browserTabId);
    if (!view || !place.current) return;
    // Opening is not awaited: the view is bound to its place right away, while the page may still
    // be loading.
    void view.open();
    return bindNativeView(place.current, view);
  }, [browserTabId]);

  // A page that is still loading counts too, so the area can take the keyboard for it before it is
  // visible.
  const hasPage = showsPage || isLoading;
  const awaitPage = ({ target }: MouseEvent) => {
    // Clicks also bubble up from the notices inside the area, so the target is tested before the
    // focus moves.
    if (!hasPage || !placeOfPage(target)) return;
    shortcut.borrowedKeyboard.awaitPage();
    browser.focusPage(browserTabId);
  };

  return (
    <Area
      ref={area}
      tabIndex={-1}
      onClick={awaitPage}
      data-page-place=""
      data-web-page={hasPage || undefined}
      onBlur={({ currentTarget }) => currentTarget.blur()}
    >
      <Place ref={place} data-webcontents-host="" aria-hidden={!showsPage} />
      {showsPage && (
        <WayIntoView name={t`Web page`} onEnter={() => browser.focusPage(browserTabId)} />
      )}
      <PageError tab={tab} />
      <EmptyPage tab={tab} onLeave={() => area.current?.focus()} />
    </Area>
  );
});
