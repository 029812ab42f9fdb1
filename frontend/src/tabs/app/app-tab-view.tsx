import { observer } from "mobx-react-lite";
import { useLayoutEffect } from "react";
import styled from "styled-components";
import type { AppTab } from "#shared/runtime/app-tab/app-tab.ts";
import { OpenApp } from "#shared/runtime/app-tab/open-app.ts";
import { AppToolbar } from "./app-toolbar.tsx";
import { AppManageView } from "./manage/app-manage-view.tsx";
import { PreviewSurface } from "./preview-surface.tsx";

const Page = styled.div`
  display: flex;
  flex: 1;
  flex-direction: column;
  min-height: 0;
`;

const Surfaces = styled.div`
  position: relative;
  flex: 1;
  min-height: 0;
`;

const Surface = styled.div`
  position: absolute;
  inset: 0;
  display: flex;
  flex-direction: column;

  /* The app's page goes on, with all that was typed there. */
  &[inert] {
    visibility: hidden;
  }
`;

/** An app while it is being built: its page, running, or what it is made of. */
export const AppTabView = observer(function AppTabView({ tab }: { tab: AppTab }) {
  useLayoutEffect(() => tab.open(OpenApp), [tab]);
  const app = tab.content;
  return (
    app && (
      <Page>
        <AppToolbar tab={tab} app={app} />
        <Surfaces>
          <Surface inert={tab.viewMode !== "preview"}>
            <PreviewSurface tab={tab} app={app} />
          </Surface>
          {tab.viewMode === "manage" && (
            <Surface>
              <AppManageView
                app={app}
                section={tab.contentSection}
                onSectionChange={(section) => tab.setContentSection(section)}
              />
            </Surface>
          )}
        </Surfaces>
      </Page>
    )
  );
});
