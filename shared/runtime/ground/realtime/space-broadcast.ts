/*
 * Turns the events of one stream into calls on the runtime and on registered listeners. A
 * subscription builds a BroadcastStream whose callback leads to `receive`, which picks the target
 * by the event's name. At most one stream is kept, while the listener sets belong to the instance
 * and need no renewal when it is replaced. The drive's caches are told before the listeners but
 * not awaited, so a listener may run while a cache is still at work.
 */
import type {
  BroadcastEvent,
  FileContentChange,
  FsChanges,
  FsMove,
  InfraEvent,
  RowChange,
  RowUpdate,
} from "../../../types/realtime.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { Disposer } from "../stores/disposers.ts";
import { EmptyModule } from "../stores/runtime-module.ts";
import { BroadcastStream } from "./broadcast-stream.ts";

type Listener<Event> = (event: Event) => void;

/**
 * Hands on what the service pushes for the open space: changes of rows to the instant overlay, changes of
 * files to the drive's caches, and the rest to listeners, which outlast a change of the space.
 */
export class SpaceBroadcast extends EmptyModule {
  /**
   * Also tells a disposer whether its subscription is still the current one.
   */
  private stream: BroadcastStream | null = null;
  /**
   * Being sets, these hold a function once however often it is registered, and the first of its
   * disposers to be called takes it out.
   */
  private readonly infraListeners = new Set<Listener<InfraEvent>>();
  private readonly contentListeners = new Set<Listener<FileContentChange>>();
  private readonly fsListeners = new Set<Listener<FsChanges>>();
  private readonly moveListeners = new Set<Listener<FsMove>>();
  private readonly invalidationListeners = new Set<Listener<string>>();
  private readonly connectionListeners = new Set<Listener<void>>();

  constructor(private readonly runtime: AppRuntime) {
    super();
  }

  /** Ends the subscription before this one. */
  subscribe(spaceId: string): Disposer {
    this.unsubscribe();
    if (typeof EventSource === "undefined") return () => {};
    // The space is bound to the stream here, so a content change is filed under the space it was
    // pushed for, even if another is current by then.
    const stream = new BroadcastStream(this.runtime, spaceId, (event, payload) =>
      this.receive(spaceId, event, payload),
    );
    this.stream = stream;
    return () => {
      // After subscribe("a") and subscribe("b"), the disposer of a finds another stream here and
      // must leave it open.
      if (stream === this.stream) this.unsubscribe();
    };
  }

  unsubscribe() {
    this.stream?.cancel();
    this.stream = null;
  }

  onInfraEvent(listener: Listener<InfraEvent>): Disposer {
    return listen(this.infraListeners, listener);
  }

  onFileContentChanged(listener: Listener<FileContentChange>): Disposer {
    return listen(this.contentListeners, listener);
  }

  onFsChanges(listener: Listener<FsChanges>): Disposer {
    return listen(this.fsListeners, listener);
  }

  /** What other programs move is told as deleted and new instead. */
  onFsMoved(listener: Listener<FsMove>): Disposer {
    return listen(this.moveListeners, listener);
  }

  /** Tells the id of a container whose files have all been replaced. */
  onFsInvalidated(listener: Listener<string>): Disposer {
    return listen(this.invalidationListeners, listener);
  }

  /** What happened before, while no stream was open, is told by nobody. */
  onConnected(listener: Listener<void>): Disposer {
    return listen(this.connectionListeners, listener);
  }

  /** This device sees itself what happens in its own folders. */
  noteContentChange(change: FileContentChange) {
    // Goes the way of a pushed change, so the same listeners are told, and no stream is needed for
    // it.
    this.dropContent(this.runtime.space.currentSpaceId ?? "", change);
  }

  private receive(spaceId: string, event: BroadcastEvent, payload: unknown) {
    switch (event) {
      case "connected":
        // A deleted row may have come back while no stream was open, so the deletions are
        // forgotten before listeners run, which may read the overlay.
        this.runtime.instant.forgetDeletions();
        for (const listener of this.connectionListeners) listener();
        return;
      case "db:update":
        return this.runtime.instant.handleEvent(payload as RowUpdate);
      case "db:changes":
        return this.runtime.instant.handleBatch((payload as { ops: RowChange[] }).ops);
      case "fs:changes":
        return this.changeListing(payload as FsChanges);
      case "fs:moved":
        for (const listener of this.moveListeners) listener(payload as FsMove);
        return;
      case "fs:invalidate":
        return this.invalidateListings(payload as { containerId: string });
      case "file:content-changed":
        return this.dropContent(spaceId, payload as FileContentChange);
      default: {
        const members = payload as Partial<InfraEvent>;
        // `type` comes after the spread, so the event's name wins over a member of that name in
        // the payload. A missing `ts` becomes the present time, while a `ts` of 0 is kept.
        const infraEvent = { ...members, type: event, ts: members.ts ?? Date.now() } as InfraEvent;
        for (const listener of this.infraListeners) listener(infraEvent);
      }
    }
  }

  private changeListing(changes: FsChanges) {
    const { containerId, path, added, deleted } = changes;
    // The cache gets both lists in any case, the listeners the event as it came: { containerId:
    // "c", path: "a" } reaches the cache with `added` and `deleted` as [], and the listeners
    // without them.
    const delta = { containerId, path, added: added ?? [], deleted: deleted ?? [] };
    this.runtime.drive.cache.fs.applyDelta(delta).catch(() => {});
    for (const listener of this.fsListeners) listener(changes);
  }

  private invalidateListings({ containerId }: { containerId: string }) {
    this.runtime.drive.cache.fs.invalidateContainer(containerId).catch(() => {});
    for (const listener of this.invalidationListeners) listener(containerId);
  }

  private dropContent(spaceId: string, change: FileContentChange) {
    const { containerId, path } = change;
    const location = { type: "container", spaceId, containerId, path } as const;
    // A failure is swallowed, so it becomes no unhandled rejection, and the listeners are told all
    // the same.
    this.runtime.drive.cache.file.invalidate(location).catch(() => {});
    for (const listener of this.contentListeners) listener(change);
  }
}

function listen<Event>(listeners: Set<Listener<Event>>, listener: Listener<Event>): Disposer {
  listeners.add(listener);
  // `void` drops the boolean that `delete` returns, so a disposer yields nothing.
  return () => void listeners.delete(listener);
}
