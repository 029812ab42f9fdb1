import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useLayoutEffect, useRef } from "react";
import styled from "styled-components";
import { pageErrorView } from "#shared/runtime/browser/pages/page-error.ts";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import { Button } from "../../components/button/button.tsx";
import { spacing } from "../../components/tokens/sizes.ts";
import { runtime } from "../../runtime.ts";
import { bindNativeView } from "../native-view/bind-native-view.ts";
import { PanelText, PanelTitle } from "../panel-text.ts";
import { BrowserBar } from "./browser-bar.tsx";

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
`;

/** The page itself lies above it. */
const Place = styled.div`
  position: absolute;
  inset: 0;

  &[aria-hidden="true"] {
    visibility: hidden;
  }
`;

const Notice = styled.div`
  display: flex;
  flex-direction: column;
  align-items: center;
  justify-content: center;
  gap: ${spacing.md}px;
  height: 100%;
  padding: ${spacing.xl}px;
`;

export const BrowserTabView = observer(function BrowserTabView({ tab }: { tab: BrowserTab }) {
  const { browserTabId, page } = tab;
  const { htmlFullScreenTabId } = runtime.browser;
  const place = useRef<HTMLDivElement>(null);
  const error = pageErrorView(page);
  useLayoutEffect(() => {
    const view = runtime.browser.ensureBrowserTab(browserTabId);
    if (!view || !place.current) return;
    void view.open();
    return bindNativeView(place.current, view);
  }, [browserTabId]);

  return (
    <Page>
      {htmlFullScreenTabId !== browserTabId && <BrowserBar tab={tab} />}
      <Content>
        <Place ref={place} data-webcontents-host="" aria-hidden={error !== null || page.isBlank} />
        {error && (
          <Notice role="alert">
            <PanelTitle>{error.title}</PanelTitle>
            <PanelText>{error.detail}</PanelText>
            <Button onClick={() => runtime.browser.reload(browserTabId)}>
              {error.reloadLabel}
            </Button>
          </Notice>
        )}
        {page.isBlank && (
          <Notice>
            <PanelText>{t`Type an address, or what you are looking for.`}</PanelText>
          </Notice>
        )}
      </Content>
    </Page>
  );
});
