import { compareStructural, reaction } from "mobx";
import type { AppRuntime } from "../../../app-runtime.ts";
import { Disposers } from "../../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../../ground/stores/runtime-module.ts";

/** Here a thread stays, however many newer ones there are. */
const fixedSlot = 0;
/** From here the service moves it on. */
const newestSlot = 1;

/** Pins are known to this device alone; the rows of pinned threads tell the service to go on listing them. */
export class PinnedPlaces implements RuntimeModule {
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {}

  init() {
    const { panes, thread } = this.runtime;
    const isMovable = (id: string) => thread.list.rowOf(id)?.sidebar_slot !== fixedSlot;
    this.disposers.add(
      reaction(
        () => this.pinnedIds.filter(isMovable),
        (ids) => this.move(ids, fixedSlot),
        { equals: compareStructural },
      ),
      reaction(
        () => ({ scope: panes.scopeKey, ids: this.pinnedIds }),
        (now, before) => {
          const unpinned = before.ids.filter((id) => !now.ids.includes(id));
          if (now.scope === before.scope) this.move(unpinned, newestSlot);
        },
        { equals: compareStructural },
      ),
    );
  }

  close() {
    this.disposers.dispose();
  }

  /** Without main threads, which have their place anyway, and those that this device does not know. */
  private get pinnedIds(): string[] {
    const { panes, thread } = this.runtime;
    return panes.sidebarPins.pinnedItems.flatMap(({ config }) => {
      const item = config.type === "thread" && thread.list.itemOf(config.threadId);
      return item && !item.isMain ? [item.id] : [];
    });
  }

  private move(ids: readonly string[], sidebar_slot: number) {
    const { db, logger } = this.runtime;
    for (const id of ids) {
      db.update("threads", { sidebar_slot }, "id = ?", [id]).catch((err) =>
        logger.warn("sidebar", "Failed to keep the place of a thread", { err, id }),
      );
    }
  }
}
