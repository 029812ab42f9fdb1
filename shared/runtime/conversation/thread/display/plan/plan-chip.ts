import { t } from "@lingui/core/macro";
import { action, computed, observableRef } from "mobx";
import { FileContent } from "../../../../files/open-file/file-content.ts";
import { runPlan, unlinkPlan } from "../../../../files/open-file/plans/plan-actions.ts";
import {
  type PlanProgress,
  planChecklistProgress,
} from "../../../../files/open-file/plans/plan-checklist.ts";
import {
  type PlanControlMode,
  type PlanProgressState,
  type PlanReference,
  planControlMode,
  planProgressState,
  planTitle,
} from "../../../../files/open-file/plans/plan-rules.ts";
import type { ThreadDisplay } from "../thread-display.ts";

export interface PlanLiveView {
  markdown: string | null;
  /** The file cannot be read, or is empty. */
  missing: boolean;
  contentPending: boolean;
}

const demoPlan = `# Panel chip experiment

- [x] Collapsed chips in one row
- [ ] Expand replaces the chip stack
- [ ] Collapse restores chips`;

/** The plan file that a thread works through: how far it is, and how to go on with it. */
export class PlanChip {
  @observableRef accessor file: FileContent | null = null;

  constructor(private readonly display: ThreadDisplay) {}

  @action syncFromThreadRow() {
    const { reference, file } = this;
    if (reference && file && isFileOf(reference, file)) return;
    this.close();
    const runtime = this.display.thread?.runtime;
    const spaceId = runtime?.space.currentSpaceId;
    if (!reference || !spaceId) return;
    const { containerDriveItemId: containerId, filePath } = reference;
    const config = { type: "file", spaceId, containerId, filePath, readOnly: true } as const;
    this.file = new FileContent(config, runtime);
    void this.file.load(runtime, { isAwaited: false });
  }

  @action close() {
    this.file?.dispose();
    this.file = null;
  }

  @computed get hasCurrentPlan(): boolean {
    return this.display.panelDemo || this.reference !== null;
  }

  @computed get chipVisible(): boolean {
    return this.hasCurrentPlan && !this.liveView.contentPending;
  }

  /** An open tab of the file knows more than the service: what the user has typed there. */
  @computed get liveView(): PlanLiveView {
    const { reference, file } = this;
    const markdown = this.display.panelDemo ? demoPlan : this.openFile?.text;
    if (markdown || !reference) {
      return { markdown: markdown || null, missing: false, contentPending: false };
    }
    const missing = file?.loadState === "error" || (file?.loadState === "loaded" && !file.text);
    const contentPending = !missing && file?.loadState !== "loaded";
    return { markdown: (!missing && file?.text) || null, missing, contentPending };
  }

  @computed get liveMarkdown(): string | null {
    return this.liveView.markdown;
  }

  get chipTitle(): string {
    if (this.liveView.missing) return t`Plan file missing`;
    return planTitle(this.liveMarkdown, this.reference?.filePath);
  }

  get chipHint(): string {
    return this.liveView.missing ? this.chipTitle : t`Plan · ${{ title: this.chipTitle }}`;
  }

  @computed get todoProgress(): PlanProgress | null {
    const progress = planChecklistProgress(this.liveMarkdown ?? "");
    return progress.total > 0 ? progress : null;
  }

  @computed get chipIcon(): PlanProgressState {
    return planProgressState({ ...this.liveView, ...this.counts });
  }

  get chipShowDismiss(): boolean {
    return this.liveView.missing;
  }

  @computed get controlMode(): PlanControlMode {
    const hasLinkedThread = this.hasCurrentPlan && !this.liveView.missing;
    const streaming = this.display.turnStatus.isAnyStreaming;
    return planControlMode({ hasLinkedThread, streaming, ...this.counts });
  }

  @action runPlan() {
    const { controlMode, reference } = this;
    const { thread } = this.display;
    if (thread && reference) runPlan(thread.composer, controlMode, reference);
  }

  openPlan() {
    this.file?.openInFileTab();
  }

  @action unsetPlan() {
    const { display } = this;
    display.closePanel();
    if (display.panelDemo) return display.togglePanelDemo();
    if (display.thread) unlinkPlan(display.thread.runtime, display.thread.threadId);
  }

  private get reference(): PlanReference | null {
    const row = this.display.thread?.threadRow;
    const [containerDriveItemId, filePath] = [
      row?.plan_container_drive_item_id,
      row?.plan_file_path,
    ];
    return containerDriveItemId && filePath ? { containerDriveItemId, filePath } : null;
  }

  private get counts(): Omit<PlanProgress, "currentPhase"> {
    return this.todoProgress ?? { checked: 0, total: 0 };
  }

  private get openFile(): FileContent | undefined {
    const { reference } = this;
    if (!reference) return undefined;
    const tabs = this.display.thread?.runtime.panes.tabStores.flatMap((store) => store.tabs) ?? [];
    const files = tabs.flatMap((tab) => (tab.type === "file" ? tab.content : []));
    return files.find((file) => isFileOf(reference, file) && file.loadState === "loaded");
  }
}

function isFileOf(plan: PlanReference, { containerId, filePath }: FileContent): boolean {
  return containerId === plan.containerDriveItemId && filePath === plan.filePath;
}
