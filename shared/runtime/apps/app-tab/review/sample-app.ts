/*
 * Turns a review scenario into an app that the tab can show without a real run behind it. The
 * constructor fills the stores that OpenApp brings (drive row, runtime rows, release jobs, domain)
 * with sample rows, while the getters answer straight from the scenario. Actions such as starting
 * a preview or copying its URL end in the review mock, as a label given to simulate or refuse. The
 * scenario is readonly, so another state takes another SampleApp.
 */
import type { Disposer } from "../../../ground/stores/disposers.ts";
import type { AppCatalogEntry } from "../../catalog/catalog-entry.ts";
import { AppPreviewStore } from "../app-preview-store.ts";
import { AppWebView } from "../app-web-view.ts";
import { sampleLogPrefix } from "../logs/app-log.ts";
import { OpenApp } from "../open-app.ts";
import type { PreviewIssue } from "../preview-issue.ts";
import {
  type PreviewIntentControl,
  type PreviewPhase,
  type PreviewToolbarStatus,
  previewToolbarStatus,
} from "../preview-phase.ts";
import { ProcessCard } from "../process-card.ts";
import type { ProcessRun } from "../process-runs.ts";
import { AppDraft } from "../releases/app-draft.ts";
import type { AppReviewMock } from "./app-review-mock.ts";
import type { ReviewScenario } from "./review-scenarios.ts";
import { sampleConfig, samplePageUrl, sampleRows, sampleRuns } from "./sample-data.ts";
import { sampleIssue } from "./sample-issue.ts";
import { sampleDomain, sampleItem, sampleJobs } from "./sample-release.ts";

/** An app as it is in one state. It reads no row and changes nothing, so it is neither opened nor closed. */
export class SampleApp extends OpenApp {
  override readonly preview: AppPreviewStore;
  override readonly draft: AppDraft;

  /**
   * The stores are filled after super, since OpenApp creates data, releases and domain.
   * this.review and this.scenario are also set only once super has returned, so the getters below
   * that read them can't be used during the base constructor.
   */
  constructor(
    private readonly review: AppReviewMock,
    app: OpenApp,
    readonly scenario: ReviewScenario,
  ) {
    super(app.runtime, app.tab, app.spaceId, app.appId);
    this.preview = new SamplePreview(this, review);
    this.draft = new SampleDraft(this);
    this.draft.isSaving = scenario.id === "saving";
    // sampleItem comes last, so a column it returns would win over the two above it. Without a
    // commit it gives just app_published_at.
    this.data.driveRow = {
      name: app.name,
      app_config: sampleConfig(scenario),
      ...sampleItem(scenario),
    };
    this.data.runtimeRows = sampleRows(scenario);
    this.data.runtimeLoading = false;
    this.releases.rows = sampleJobs(scenario);
    this.domain.row = sampleDomain(scenario);
    // sampleDomain gives "checking" the same status as "pending-dns"; this value is what tells the
    // two apart.
    this.domain.running = scenario.domain === "checking" ? "check" : null;
  }

  override get isSample(): boolean {
    return true;
  }

  override get catalogEntry(): AppCatalogEntry | null {
    // A scenario with no commit or with a commit that is merely "saved" has no entry; another
    // commit value, such as "released", gives one.
    const isPublished = this.scenario.commit && this.scenario.commit !== "saved";
    return isPublished
      ? ({ slug: "sample", isOwned: true, definition: {} } as AppCatalogEntry)
      : null;
  }

  override get hasContent(): boolean {
    return this.scenario.id !== "idle";
  }

  override get issue(): PreviewIssue | null {
    const { issue } = this.scenario;
    return issue ? sampleIssue(issue, this.review) : null;
  }

  /**
   * The order decides: an issue hides a status text, and a status text hides the id. A scenario
   * "running" with a statusText is therefore "loading", and it is "running" only with neither of
   * the two.
   */
  override get phase(): PreviewPhase {
    const { issue } = this;
    const { id, statusText } = this.scenario;
    if (issue) return { kind: "blocked", issue };
    if (statusText) return { kind: "loading", statusText };
    return { kind: id === "running" ? "running" : "idle" };
  }

  override get toolbarStatus(): PreviewToolbarStatus {
    // A status named by the scenario wins; otherwise the shared function works it out from this
    // sample, as it would from another app.
    return this.scenario.toolbarStatus ?? previewToolbarStatus(this);
  }

  override get intentControl(): PreviewIntentControl | null {
    return this.scenario.control ?? null;
  }

  override get typedTexts() {
    return null;
  }

  override async carryOut(label: string) {
    this.review.simulate(label);
  }

  override openFile() {
    this.review.simulate("Open skill");
  }

  override async copyPreviewUrl() {
    this.review.refuse("Copy preview URL");
  }

  override async openPreviewInBrowser() {
    this.review.simulate("Open preview in browser");
  }

  protected override createProcessCard(name: string): ProcessCard {
    return new SampleProcessCard(this, name, this.review);
  }
}

class SampleDraft extends AppDraft {
  constructor(private readonly sample: SampleApp) {
    super(sample);
  }

  override get saveError(): string | null {
    return this.sample.scenario.id === "draft-error" ? "Commit failed" : null;
  }

  override openLog(jobId: string) {
    // A job that isn't found still opens a log, with no start time and the status "success". Of
    // the job statuses just "failed" becomes "error", so a queued job reads as "success" too.
    const job = this.sample.releases.jobs.find(({ id }) => id === jobId);
    this.sample.openLog({
      logSourceId: `${sampleLogPrefix}${jobId}`,
      runId: jobId,
      follow: false,
      startedAt: job?.createdAt ?? undefined,
      runStatus: job?.status === "failed" ? "error" : "success",
    });
  }
}

class SamplePreview extends AppPreviewStore {
  override readonly view = new SampleView();

  constructor(
    private readonly sample: SampleApp,
    private readonly review: AppReviewMock,
  ) {
    super(sample);
  }

  override get url(): string | null {
    // These three ids have a page to show. With another id the URL is null, even if the scenario
    // has an issue or a status text.
    const hasPage = ["starting", "preview-loading", "running"].includes(this.sample.scenario.id);
    return hasPage ? samplePageUrl : null;
  }

  override async start() {
    this.review.simulate("Start draft preview");
  }

  override async stop() {
    this.review.simulate("Stop draft preview");
  }

  override async restart() {
    this.review.simulate("Retry preview");
  }

  /**
   * Does nothing, and unlike start, stop and restart it tells the review nothing.
   */
  override async refresh() {}

  override async stopRunningApp() {
    this.review.simulate("Stop another preview");
  }
}

/** Its page comes with the sample, and can't fail. */
class SampleView extends AppWebView {
  override open(): Disposer {
    return () => {};
  }
}

class SampleProcessCard extends ProcessCard {
  /**
   * Built once per card. sampleRuns counts its times back from now and makes a new array at each
   * call, so calling it in the getter would give changing times and a new list at each read.
   */
  private readonly sampleRuns: readonly ProcessRun[];

  constructor(
    app: SampleApp,
    name: string,
    private readonly review: AppReviewMock,
  ) {
    super(app, name);
    this.sampleRuns = sampleRuns(name);
  }

  override get runs() {
    return this.sampleRuns;
  }

  override get runsLoading() {
    return false;
  }

  /**
   * The runs are fixed, so there is nothing to follow and nothing for the disposer to end.
   */
  override followRuns(): Disposer {
    return () => {};
  }

  override openLog() {
    this.review.refuse("View logs");
  }

  override async copyUrl() {
    this.review.refuse("Copy URL");
  }

  override openRun() {
    this.review.refuse("View logs");
  }
}
