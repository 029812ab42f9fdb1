/*
 * Renders one app tab: it opens the tab's content, then shows either the page of a catalog app or
 * a toolbar above a stack of surfaces. The surface of the tab's own content stays mounted in both
 * view modes and is merely made inert, so its page keeps its state, while another app's preview or
 * the manage view is laid over it. View mode and section live in the tab object, so changes go
 * back there and come down again as a new render.
 */
import { observer } from "mobx-react-lite";
import { useLayoutEffect } from "react";
import styled from "styled-components";
import type { AppTab } from "#shared/runtime/apps/app-tab/app-tab.ts";
import { OpenApp } from "#shared/runtime/apps/app-tab/open-app.ts";
import { onDemand } from "../../components/on-demand.tsx";
import { useMissingPage } from "../native-view/use-missing-page.ts";
import { AppToolbar } from "./app-toolbar.tsx";
import { InstalledAppPage } from "./installed-app-page.tsx";
import { AppManageView } from "./manage/app-manage-view.tsx";
import { PreviewSurface } from "./preview-surface.tsx";

const SampleSwitcher = onDemand(
  async () => (await import("./sample-switcher.tsx")).SampleSwitcher,
  () => true,
);

const Page = styled.div`
  container-type: inline-size;
  display: flex;
  flex: 1;
  flex-direction: column;
  min-height: 0;
`;

/**
 * The surfaces are placed absolutely against this box. It is also their nearest size container, so
 * the 720px query of ManageSurface measures its width.
 */
const Surfaces = styled.div`
  position: relative;
  container-type: inline-size;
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

  /* The switcher of the samples would lie below a native view. */
  &[data-below-switcher="true"] {
    top: 48px;
  }
`;

/** Where it is narrow, its navigation would lie below the switcher of the samples. */
const ManageSurface = styled(Surface)`
  &[data-has-switcher="true"] {
    @container (max-width: 720px) {
      padding-top: 40px;
    }
  }
`;

/** An app while it is being built: its page, running, or what it is made of. */
export const AppTabView = observer(function AppTabView({ tab }: { tab: AppTab }) {
  // What tab.open returns becomes the cleanup of the effect, run on unmount or when another tab
  // object comes in.
  useLayoutEffect(() => tab.open(OpenApp), [tab]);
  // The two can differ. Then content stays mounted but inert, and the toolbar, the manage view and
  // the upper preview follow shownApp.
  const { content, shownApp: app } = tab;
  // This hook must stay above the early return, as hooks have to run in the same order on each
  // render. Content that is still null does not count as missing.
  useMissingPage(tab.id, content !== null && content.missingPageReason !== null);
  if (content?.isFromCatalog) return <InstalledAppPage app={content} />;
  const isPreview = tab.viewMode === "preview";
  return (
    content &&
    app && (
      <Page>
        <AppToolbar tab={tab} app={app} />
        <Surfaces>
          {tab.offersSamples && <SampleSwitcher tab={tab} />}
          <Surface
            inert={!isPreview || app !== content}
            data-below-switcher={tab.offersSamples && content.preview.nativePage !== null}
          >
            <PreviewSurface tab={tab} app={content} />
          </Surface>
          {isPreview && app !== content && (
            <Surface>
              <PreviewSurface tab={tab} app={app} />
            </Surface>
          )}
          {!isPreview && (
            <ManageSurface data-has-switcher={tab.offersSamples}>
              <AppManageView
                app={app}
                section={tab.contentSection}
                onSectionChange={(section) => tab.setContentSection(section)}
              />
            </ManageSurface>
          )}
        </Surfaces>
      </Page>
    )
  );
});
