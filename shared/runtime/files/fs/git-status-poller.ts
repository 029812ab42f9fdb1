import { listOf } from "../../../json.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { readBody } from "../../ground/api/responses.ts";

const quietMs = 400;
const spacingMs = 2000;
/** To compare a larger working tree costs its computer more than the numbers are worth. */
const maxChangedFiles = 5000;

interface PollState {
  timer?: ReturnType<typeof setTimeout>;
  lastPolledAt: number;
  /** There were too many changed files: events ask no more. */
  latched: boolean;
}

/** Has the service look at the git state of a mounted folder after changes; the answer comes by sync. */
export class GitStatusPoller {
  private readonly states = new Map<string, PollState>();

  constructor(private readonly runtime: AppRuntime) {}

  schedule(containerId: string) {
    const state = this.stateOf(containerId);
    if (state.latched) return;
    clearTimeout(state.timer);
    const delay = Math.max(quietMs, state.lastPolledAt + spacingMs - performance.now());
    state.timer = setTimeout(() => void this.pollNow(containerId), delay);
  }

  /** Also asks for a folder that had too many changes. Never fails. */
  async pollNow(containerId: string): Promise<void> {
    const { api, drive, space } = this.runtime;
    const state = this.stateOf(containerId);
    clearTimeout(state.timer);
    state.lastPolledAt = performance.now();
    const spaceId = space.currentSpaceId;
    const item = drive.data.activeRawRows.find(({ id }) => id === containerId);
    if (!spaceId || item?.type !== "mount") return;
    const request = { param: { spaceId, itemId: containerId } };
    const response = await api.rpc
      .get("/spaces/:spaceId/git/:itemId/status", request)
      .catch(() => null);
    if (!response?.ok) return;
    const { files } = await readBody(response);
    if (listOf(files).length > maxChangedFiles) state.latched = true;
  }

  clear(containerId: string) {
    clearTimeout(this.states.get(containerId)?.timer);
    this.states.delete(containerId);
  }

  closeAll() {
    for (const containerId of this.states.keys()) this.clear(containerId);
  }

  private stateOf(containerId: string): PollState {
    const known = this.states.get(containerId);
    if (known) return known;
    const state = { lastPolledAt: Number.NEGATIVE_INFINITY, latched: false };
    this.states.set(containerId, state);
    return state;
  }
}
