/*
 * Watches bookmarks and closed entries through MobX reactions and sends Chrome events about their
 * changes over the bridge. Each thing is followed under its permission: follow compares the state
 * before and after, and tell addresses the resulting events to the partition of the open space.
 * The disposer from start ends all of it.
 */
import { reaction } from "mobx";
import type { BrowserBridge } from "../../../types/browser-bridge.ts";
import type { ChromeEvent } from "../../../types/extensions.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { type Disposer, Disposers } from "../../ground/stores/disposers.ts";
import { bookmarkEvents } from "./bookmark-events.ts";
import type { BrowserExtensionsLayer } from "./browser-extensions-layer.ts";
import { closedEntries } from "./calls/session-calls.ts";
import type { BrowserExtensionRows } from "./space-extensions.ts";

/** Tells extensions what changes of what they may read. While none may read a thing, nobody follows it. */
export class ExtensionEvents {
  constructor(
    private readonly runtime: AppRuntime,
    private readonly browser: BrowserExtensionsLayer,
    private readonly bridge: BrowserBridge,
    private readonly browserExtensions: BrowserExtensionRows,
  ) {}

  start(): Disposer {
    const { runtime } = this;
    const disposers = new Disposers();
    disposers.add(
      this.follow("bookmarks", () => runtime.bookmarks.rows, bookmarkEvents),
      this.follow(
        "sessions",
        () => closedEntries({ runtime }),
        () => [{ name: "sessions.onChanged", values: [] }],
      ),
    );
    return () => disposers.dispose();
  }

  private follow<State>(
    permission: string,
    read: () => State,
    eventsBetween: (before: State, now: State) => ChromeEvent[],
  ): Disposer {
    // The permission is checked inside the tracked expression. While it is missing, read isn't
    // called and nothing that it would read is tracked.
    return reaction(
      () => (this.browserExtensions.permissions.has(permission) ? read() : null),
      (now, before) => {
        // One side is empty on the first run and when the permission has just come or gone. A new
        // permission thus begins with a state to compare with, not with an event for each row.
        const events = now && before ? eventsBetween(before, now) : [];
        // A failed delivery is dropped. The next change is compared with the state of now, so
        // these events aren't sent again.
        if (events.length > 0) this.tell(events).catch(() => {});
      },
      { fireImmediately: true },
    );
  }

  private async tell(events: ChromeEvent[]) {
    const spaceId = this.runtime.space.currentSpaceId ?? "";
    const partition = await this.browser.profilePartitionForSpace(spaceId);
    await this.bridge.fireChromeEventAll({ partition, events });
  }
}
