import type { AppRuntime } from "../../app-runtime.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";

/** Keeps the broadcast and the multiplexer on the open space. */
export class SpaceConnection {
  private broadcast: { spaceId: string; unsubscribe: Disposer } | null = null;

  constructor(private readonly runtime: AppRuntime) {}

  /** Asks for the open space again after each wait, since the user may have gone on. */
  async follow(currentSpaceId: () => string | null): Promise<void> {
    const { broadcast, computer, mux } = this.runtime;
    const spaceId = currentSpaceId();
    if (spaceId !== this.broadcast?.spaceId) this.dropBroadcast();
    if (!spaceId) return mux.disconnect();
    // A stream that is opened anew misses what is sent meanwhile, so the one of this space stays.
    this.broadcast ??= { spaceId, unsubscribe: broadcast.subscribe(spaceId) };

    await computer.registerDevice(spaceId);
    // Also on a device that is no computer of the space: the agent's calls for its tabs come this way.
    if (spaceId === currentSpaceId()) mux.connect(spaceId, computer.deviceComputerId);
  }

  dropBroadcast() {
    this.broadcast?.unsubscribe();
    this.broadcast = null;
  }
}
