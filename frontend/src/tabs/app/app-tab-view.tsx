import { observer } from "mobx-react-lite";
import { useLayoutEffect } from "react";
import styled from "styled-components";
import type { AppTab } from "#shared/runtime/app-tab/app-tab.ts";
import { OpenApp } from "#shared/runtime/app-tab/open-app.ts";
import { AppToolbar } from "./app-toolbar.tsx";
import { PreviewSurface } from "./preview-surface.tsx";

const Page = styled.div`
  display: flex;
  flex: 1;
  flex-direction: column;
  min-height: 0;
`;

/** An app while it is being built: its page, running. */
export const AppTabView = observer(function AppTabView({ tab }: { tab: AppTab }) {
  useLayoutEffect(() => tab.open(OpenApp), [tab]);
  const app = tab.content;
  return (
    app && (
      <Page>
        <AppToolbar tab={tab} app={app} />
        <PreviewSurface tab={tab} app={app} />
      </Page>
    )
  );
});
