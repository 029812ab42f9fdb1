const kind = "tovane-sync-ownership";

interface SyncOwnershipMessage {
  kind: typeof kind;
  windowId: string;
  keys: string[];
  ts: number;
}

/** Over it the windows of an identity tell each other which on-demand streams they want kept. */
export interface SyncOwnershipChannel {
  publish(keys: Iterable<string>): void;
  ownedByOthers(): Set<string>;
  close(): void;
}

interface SyncOwnershipOptions {
  now?: () => number;
  /** A window that says nothing for so long counts as closed. */
  staleMs?: number;
  channelName?: string;
}

export const noOwnershipChannel: SyncOwnershipChannel = {
  publish() {},
  ownedByOthers: () => new Set(),
  close() {},
};

/** A page without a window id, as in the web client, works alone. */
export function createSyncOwnershipChannel(
  windowId: string,
  { now = Date.now, staleMs = 15_000, channelName = kind }: SyncOwnershipOptions = {},
): SyncOwnershipChannel {
  if (!windowId || typeof BroadcastChannel === "undefined") return noOwnershipChannel;

  const peers = new Map<string, { keys: string[]; lastSeen: number }>();
  const channel = new BroadcastChannel(channelName);
  channel.onmessage = ({ data }: MessageEvent<SyncOwnershipMessage | null>) => {
    if (data?.kind !== kind || data.windowId === windowId) return;
    peers.set(data.windowId, { keys: data.keys, lastSeen: now() });
  };
  return {
    publish(keys) {
      const message: SyncOwnershipMessage = { kind, windowId, keys: [...keys], ts: now() };
      channel.postMessage(message);
    },
    ownedByOthers() {
      for (const [id, { lastSeen }] of peers) if (lastSeen < now() - staleMs) peers.delete(id);
      return new Set([...peers.values()].flatMap(({ keys }) => keys));
    },
    close: () => channel.close(),
  };
}
