import { runInAction } from "mobx";
import { useState } from "react";
import styled from "styled-components";
import { OpenApp } from "#shared/runtime/app-tab/open-app.ts";
import { runtime } from "../../runtime.ts";
import { AppManageView, type AppSection } from "../../tabs/app/manage/app-manage-view.tsx";
import { type GallerySection, Sample } from "../section.tsx";

const Frame = styled.div`
  display: flex;
  width: 100%;
  height: 640px;
  overflow: hidden;
  border: 1px solid var(--border-strong);
  border-radius: 10px;
`;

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

/** An app that no database knows. */
function createApp(): OpenApp {
  const app = new OpenApp(runtime, { id: "tab", mockMode: null }, "space", "timetables");
  runInAction(() => {
    app.data.driveRow = {
      name: "Timetables",
      app_config: JSON.stringify(config),
      commit_hash: "3f2a9c81d0",
    };
    app.data.runtimeRows = Object.entries(states).map(([component_name, observed_state]) => ({
      id: component_name,
      mode: "preview",
      component_name,
      component_type: component_name === "Board" ? "ui" : "process",
      observed_state,
      error_detail: JSON.stringify({ reason: "oom", last_log_lines: "Allocation failed" }),
    }));
    const report = app.processCard("Report");
    const run = { duration: 18_400, triggeredBy: "schedule", computerId: null };
    const startedAt = new Date(2026, 2, 5, 8).getTime();
    report.runs = [
      { ...run, id: "b", status: "error", startedAt, triggeredBy: "manual" },
      { ...run, id: "a", status: "success", startedAt: startedAt - 86_400_000 },
    ];
  });
  return app;
}

function Manage() {
  const [app] = useState(createApp);
  const [section, setSection] = useState<AppSection>("draft");
  return (
    <Sample name="AppManageView">
      <Frame>
        <AppManageView app={app} section={section} onSectionChange={setSection} />
      </Frame>
    </Sample>
  );
}

export const section: GallerySection = { title: "Apps", Content: Manage };
