import { t } from "@lingui/core/macro";
import { compareStructural, computed } from "mobx";
import { grouped } from "../../../grouped.ts";
import type { AppComponentRow } from "../panel/panel-rows.ts";
import type { ComputerCard } from "./computer-card.ts";
import { componentStateLabel } from "./status-texts.ts";

interface AppPreviewComponent {
  id: string;
  name: string;
  state: string;
}

/** An app whose preview runs on a computer. */
export interface AppPreviewGroup {
  appId: string;
  appName: string;
  components: readonly AppPreviewComponent[];
}

export interface AppPreviewRow {
  id: string;
  kind: "app" | "component";
  label: string;
  /** How a component stands. */
  detail: string | null;
  /** For each ancestor and the row itself, whether it is the last of its siblings. */
  lineLevels: readonly boolean[];
  isLast: boolean;
  appExpanded: boolean;
  group: AppPreviewGroup;
}

const shownStates = ["running", "starting", "installing"];

/** The apps whose previews run on one computer. */
export class ComputerAppPreviewRows {
  constructor(private readonly card: ComputerCard) {}

  /** The same as long as it reads the same: the rows also tell of each sign of life. */
  @computed({ equals: compareStructural }) get groups(): readonly AppPreviewGroup[] {
    const { id, panel } = this.card;
    const rows = panel.rows.appComponentsByComputer.of(id).filter((row) => this.isShown(row));
    return [...grouped(rows, (row) => row.drive_item_id)].map(([appId, components]) => ({
      appId,
      appName: components[0]?.app_name || t`App`,
      components: components.map((row) => ({
        id: row.id,
        name: row.component_name || row.component_type,
        state: this.newest(row, "observed_state"),
      })),
    }));
  }

  /** Each app and, unless it is collapsed, its components. */
  rows(lineLevelsPrefix: readonly boolean[] = []): readonly AppPreviewRow[] {
    const { groups } = this;
    return groups.flatMap((group, index) => {
      const isLastApp = index === groups.length - 1;
      const lineLevels = [...lineLevelsPrefix, isLastApp];
      const appExpanded = this.isExpanded(group.appId);
      const app: AppPreviewRow = {
        id: `app:${group.appId}`,
        kind: "app",
        label: group.appName,
        detail: null,
        lineLevels,
        isLast: isLastApp,
        appExpanded,
        group,
      };
      const components = group.components.map(({ id, name, state }, place): AppPreviewRow => {
        const isLast = place === group.components.length - 1;
        return {
          ...app,
          id: `component:${id}`,
          kind: "component",
          label: name,
          detail: componentStateLabel(state),
          lineLevels: [...lineLevels, isLast],
          isLast,
        };
      });
      return appExpanded ? [app, ...components] : [app];
    });
  }

  isExpanded(appId: string): boolean {
    return !this.card.panel.view.isAppPreviewCollapsed(this.card.id, appId);
  }

  toggleExpanded(appId: string) {
    this.card.panel.view.toggleAppPreviewCollapsed(this.card.id, appId);
  }

  openPreviewGroup({ appId, appName }: AppPreviewGroup, spaceId: string) {
    this.card.panel.actions.previews.openAppPreview(appId, appName, spaceId);
  }

  stopPreviewGroup({ appId }: AppPreviewGroup): Promise<void> {
    return this.card.panel.actions.previews.stopAppPreview(appId);
  }

  /** It is wanted, and runs or is about to. */
  private isShown(row: AppComponentRow): boolean {
    const isWanted = this.newest(row, "desired_state") === "running";
    return isWanted && shownStates.includes(this.newest(row, "observed_state"));
  }

  private newest(row: AppComponentRow, column: "desired_state" | "observed_state"): string {
    const { instant } = this.card.panel.runtime;
    return instant.get("app_runtimes", row.id, column, row[column] ?? "", Number(row.updated_at));
  }
}
