import { t } from "@lingui/core/macro";
import { toError } from "../../to-error.ts";
import type { NewTabConfig } from "../../types/tab-config.ts";
import type { AppRuntime } from "../app-runtime.ts";
import { ComposerInput } from "../composer/composer-input.ts";
import type { Disposer } from "../disposers.ts";
import type { TabIcon } from "../icons/tab-icon.ts";
import { ThreadDrafts } from "../thread/tab/thread-drafts.ts";
import { threadRequestOf } from "./thread-creation.ts";

/** A conversation that has not begun: a text box, whose first message makes the thread. */
export class NewTabStore {
  readonly type = "new";
  readonly tabIcon: TabIcon = { kind: "brand" };
  readonly config: NewTabConfig = { type: "new" };
  readonly input = new ComposerInput();

  private isSending = false;
  private readonly stopKeeping: Disposer | undefined;
  /** What is typed here is kept like the draft of a thread, under this name. */
  private readonly draftId: string;

  constructor(
    readonly id: string,
    options: NewTabConfig,
    private readonly runtime: AppRuntime,
  ) {
    const { modelPreferences, session, space } = runtime;
    this.input.setText(options.input?.text ?? "");
    this.draftId = `new:${space.currentSpaceId}`;
    if (!session.user || !space.currentSpaceId) return;
    this.input.loadModelId(modelPreferences.getDefaultModelId());
    this.stopKeeping = new ThreadDrafts(runtime).followInput(this.draftId, this.input, id);
  }

  dispose() {
    this.stopKeeping?.();
  }

  get title(): string {
    return this.runtime.canBrowse ? t`New tab` : t`New`;
  }

  get displayTitle(): string {
    return this.title;
  }

  get tabSubtitle(): string {
    return t`New tab`;
  }

  get hasContent(): boolean {
    return this.input.hasContent;
  }

  cycleThreadMode() {
    this.input.cycleMode();
  }

  /** Makes the thread and sends the message. Never rejects: a toast tells of a failure. */
  async executeSubmit(): Promise<void> {
    const { input, runtime } = this;
    const { panes, session, toast } = runtime;
    if (this.isSending || !input.hasContent || !session.requireAuth()) return;
    const request = threadRequestOf(input);
    const drafts = new ThreadDrafts(runtime);
    const list = panes.getTabStoreByTabId(this.id);
    this.isSending = true;
    await (
      list?.createThreadFromNewTab(this.id, request) ?? panes.chat.createThreadFromDraft(request)
    ).catch((error) => toast.error(toError(error).message));
    this.isSending = false;

    // With its tab, the thread has taken the message over, whatever came of it.
    const threadInput = (list ?? panes.chat.tabs).getThreadTab(request.threadId)?.composerStore;
    if (!threadInput) return;
    drafts.forget(this.draftId);
    const typedSince = input.submitText.trim().replace(request.message, "").trim();
    if (typedSince) threadInput.restore(typedSince, [], null);
  }
}
