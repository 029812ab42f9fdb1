/*
 * Shows the app management view and the share popover on an app made up in memory. createApp fills
 * a SampleApp with the rows that the views read, and Manage keeps that one app for both samples,
 * so what one changes the other sees. Commands that go through carryOut end as a line in the
 * gallery's log.
 */
import { runInAction } from "mobx";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import styled from "styled-components";
import type { AppShareAction } from "#shared/runtime/apps/app-tab/live/share-panel.ts";
import { OpenApp } from "#shared/runtime/apps/app-tab/open-app.ts";
import type { AppCatalogEntry } from "#shared/runtime/apps/catalog/catalog-entry.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { Button } from "../../components/button/button.tsx";
import { OverlayPopoverTrigger } from "../../components/popover/overlay-popover-trigger.tsx";
import { runtime } from "../../runtime.ts";
import { AppManageView, type AppSection } from "../../tabs/app/manage/app-manage-view.tsx";
import { gallery } from "../gallery-state.ts";
import { type GallerySection, Sample } from "../section.tsx";

const Frame = styled.div`
  display: flex;
  width: 100%;
  height: 640px;
  overflow: hidden;
  border: 1px solid var(--border-strong);
  border-radius: 10px;
`;

/**
 * Goes into the drive row as a JSON string. The component names tie the sample together: the
 * states below and the recent runs refer to them.
 */
const config = {
  subtitle: "Trains and when they leave",
  components: [
    { name: "Board", type: "ui", path: "components/board" },
    { name: "Sync", type: "process", path: "components/sync" },
    {
      name: "Report",
      type: "process",
      path: "components/report",
      triggers: [
        { name: "Morning", kind: "schedule", schedule: "0 8 * * 1-5" },
        { name: "Call", kind: "webhook", path: "/report" },
      ],
    },
  ],
  skills: [{ name: "Read timetables", path: "skills/timetables/SKILL.md" }],
};

const states = { Board: "running", Sync: "error", Report: "running" };

/**
 * A fixed local time, so ages and dates derive from one moment. Months count from 0, which makes
 * this 5 March.
 */
const releasedAt = new Date(2026, 2, 5, 9, 41, 7).getTime();

/** An app that no database knows. */
class SampleApp extends OpenApp {
  override get catalogEntry() {
    return { slug: "timetables", isOwned: true } as AppCatalogEntry;
  }

  /**
   * Only logs the label, so a button in the view shows that it was pressed and nothing is carried
   * out.
   */
  override async carryOut(label: string) {
    gallery.writeLine(label);
  }
}

function createApp(): OpenApp {
  const app = new SampleApp(runtime, { id: "tab", mockMode: null }, "space", "timetables");
  // One action for all the rows, so observers see the finished app and not the steps between.
  runInAction(() => {
    app.data.driveRow = {
      name: "Timetables",
      app_config: JSON.stringify(config),
      app_id: "timetables",
      app_is_public: 1,
      app_published_at: releasedAt,
      commit_hash: "3f2a9c81d0",
      published_commit_hash: "3f2a9c81d0",
      deployed_commit_hash: "3f2a9c81d0",
    };
    app.data.runtimeRows = Object.entries(states).map(([component_name, observed_state]) => ({
      id: component_name,
      mode: "preview",
      component_name,
      component_type: component_name === "Board" ? "ui" : "process",
      observed_state,
      error_detail: JSON.stringify({ reason: "oom", last_log_lines: "Allocation failed" }),
    }));
    // Board now has two rows, one for preview and one for production. They share the component
    // name, so mode and id tell them apart.
    app.data.runtimeRows = [
      ...app.data.runtimeRows,
      {
        id: "live",
        mode: "production",
        component_name: "Board",
        component_type: "ui",
        fly_app_name: "timetables",
        desired_state: "running",
        observed_state: "running",
      },
    ];
    // Newest first, a day apart, each finished after 8 seconds: age 0 becomes "000011" and age 10
    // "000001". Ages 1, 4, 7 and 10 failed, and the first two carry the commit that is live.
    app.releases.rows = Array.from({ length: 11 }, (_, age) => ({
      id: `${11 - age}`.padStart(6, "0"),
      status: age % 3 === 1 ? "failed" : "succeeded",
      published_commit_hash: age < 2 ? "3f2a9c81d0" : "0",
      created_at: releasedAt - age * 86_400_000,
      finished_at: releasedAt - age * 86_400_000 + 8000,
    }));
    app.domain.row = {
      hostname: "trains.example.com",
      status: "pending_dns",
      dns_records: JSON.stringify([
        { type: "A", name: "trains.example.com", value: "192.0.2.10", purpose: "traffic" },
        { type: "AAAA", name: "trains.example.com", value: "2001:db8::10", purpose: "traffic" },
        { type: "TXT", name: "_owner.trains.example.com", value: "t-81d0", purpose: "ownership" },
      ]),
    };
    const run = { duration: 18_400, triggeredBy: "schedule", computerId: null };
    const startedAt = new Date(2026, 2, 5, 8).getTime();
    // Values after the spread win, so run b is manual while a keeps "schedule". Run a started at
    // 8:00 a day earlier, a Wednesday, which fits the Morning trigger.
    app.processCard("Report").recentRuns.list = [
      { ...run, id: "b", status: "error", startedAt, triggeredBy: "manual" },
      { ...run, id: "a", status: "success", startedAt: startedAt - 86_400_000 },
    ];
  });
  return app;
}

/**
 * Has to be an observer, because naming decides whether the popover is open. Spreading
 * shareOverlay reads its fields during the render, so a change to one of them renders the popover
 * again.
 */
const Share = observer(function Share({ app }: { app: OpenApp }) {
  const { naming } = app;
  return (
    <OverlayPopoverTrigger
      align="end"
      open={naming.isSharing}
      onOpenChange={(isOpen) => (isOpen ? naming.requestShare() : naming.closeShare())}
      contentKey={PanelContentKey.AppShare}
      contentProps={{ ...naming.shareOverlay }}
      onAction={(action) => naming.dispatchShare(action as AppShareAction)}
    >
      <Button>Share</Button>
    </OverlayPopoverTrigger>
  );
});

function Manage() {
  // Passes the function itself, so the app is made for the first render and kept; calling it here
  // would build another on every render.
  const [app] = useState(createApp);
  const [section, setSection] = useState<AppSection>("draft");
  return (
    <>
      <Sample name="AppManageView">
        <Frame>
          <AppManageView app={app} section={section} onSectionChange={setSection} />
        </Frame>
      </Sample>
      <Sample name="AppShare">
        <Share app={app} />
      </Sample>
    </>
  );
}

export const section: GallerySection = { title: "Apps", Content: Manage };
