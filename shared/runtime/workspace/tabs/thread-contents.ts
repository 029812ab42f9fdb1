import { action, observableRef } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import type { ThreadTab } from "../../conversation/thread/tab/thread-tab.ts";
import type { Thread } from "../../conversation/thread/thread.ts";
import { fetchCode, type MissingCodeError } from "../../ground/page/fetch-code.ts";

/** What the thread tabs of a list show. Its code is no part of the first download. */
export class ThreadContents {
  /** Why the code has not arrived. */
  @observableRef accessor loadError: MissingCodeError | null = null;

  private ThreadClass: typeof Thread | null = null;
  private loading: Promise<void> | null = null;

  constructor(
    private readonly list: { readonly activeThreadTab: ThreadTab | null },
    private readonly runtime: AppRuntime,
  ) {}

  /** Fetches the code. Never rejects. */
  async load(): Promise<void> {
    if (this.ThreadClass) return;
    this.loading ??= fetchCode(() => import("../../conversation/thread/thread.ts")).then(
      action(({ Thread }) => {
        this.ThreadClass = Thread;
        this.loadError = null;
        this.wakeActive();
      }),
      action((error) => {
        this.loadError = error;
        this.loading = null;
      }),
    );
    await this.loading;
  }

  /** Also for a thread in the background, which watches nothing until it is shown. Needs `load`. */
  open(tab: ThreadTab): Thread {
    if (tab.content) return tab.content;
    if (!this.ThreadClass) throw this.loadError;
    const thread = new this.ThreadClass(() => tab.threadId, this.runtime);
    tab.bindContent(thread);
    return thread;
  }

  /** Only the active thread watches anything. */
  wakeActive() {
    const tab = this.list.activeThreadTab;
    if (!tab) return;
    if (tab.content) return tab.content.resume();
    if (!this.ThreadClass) return void this.load();
    this.open(tab).init();
  }
}
