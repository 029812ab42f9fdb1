import { action, observable } from "mobx";
import type { SqlRow } from "../../../../sync/engine.ts";
import { selectMainThread } from "../../../../sync/queries/threads.ts";
import type { ThreadStatus } from "../../../../types/chat.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { Disposers } from "../../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../../ground/stores/runtime-module.ts";
import { watchUserRows } from "../../../ground/sync/watch-user-rows.ts";
import { toThreadListItem } from "./thread-list-item.ts";

/** The user's main thread with the assistant of the open space. */
export class MainThreadWatcher implements RuntimeModule {
  @observable accessor id: string | null = null;
  @observable accessor status: ThreadStatus | null = null;
  @observable accessor lastMessageAt: number | null = null;
  @observable accessor agentId: string | null = null;

  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {}

  init() {
    this.disposers.add(
      watchUserRows(this.runtime, selectMainThread, {
        onRows: ([row]) => this.take(row),
        forget: () => this.take(),
      }),
    );
  }

  close() {
    this.disposers.dispose();
  }

  @action private take(row?: SqlRow) {
    const item = row && toThreadListItem(row);
    this.id = item?.id ?? null;
    this.status = item?.status ?? null;
    this.lastMessageAt = item?.lastMessageAt ?? null;
    this.agentId = item?.agentId ?? null;
  }
}
