/*
 * Answers health requests with complete but empty results instead of throwing, so callers need no
 * special path for a device without health data. Reads over a range build on emptyRead and refused
 * writes on refusedWrite; both name the affected markers through unsupported. No state is kept
 * between calls.
 */
import { EmptyModule } from "../../ground/stores/runtime-module.ts";

export type HealthPlatform = "unsupported";

/** Names a kind of health data. */
type Marker = string;

/** Requests have more fields, which only a device with health data reads. */
type Request<Fields = unknown> = Fields & Record<string, unknown>;

const notSupported = "not_supported";

/** How the agent's tools reach the health data of a device. This one has none, and says so. */
export class HealthBridge extends EmptyModule {
  readonly platform: HealthPlatform = "unsupported";

  get isSupported(): boolean {
    return this.platform !== "unsupported";
  }

  async requestAuthorization(_request: { read: Marker[]; write: Marker[]; history: boolean }) {}

  async getAuthorizationStatus(_markers: Marker[], _options?: { write: boolean }) {
    return "unsupported";
  }

  async authorizationStatus(markers: Marker[]) {
    const none = "unsupported";
    return {
      platform: this.platform,
      markers: markers.map((marker) => ({ marker, read: none, write: none, history: none })),
      history: none,
    };
  }

  async capabilities() {
    return {
      platform: this.platform,
      available: false,
      historyPermissionSupported: false,
      updateSupported: false,
      deleteSupported: false,
      changesSupported: false,
      workoutRouteSupported: false,
      markers: [],
      defaultPageSize: 100,
      maxPageSize: 1000,
      limits: {},
    };
  }

  async readSamples({ markers, range }: Request<{ markers: Marker[] }>) {
    return { ...this.emptyRead(range, markers), samples: [], hasMore: false };
  }

  async readAggregated(
    request: Request<{ markers: Marker[]; timezone?: string; weekStartsOn?: 0 | 1 }>,
  ) {
    // The defaults apply only to undefined, so a weekStartsOn of 0 is kept and a missing one
    // becomes 1.
    const { markers, range, timezone = "UTC", weekStartsOn = 1 } = request;
    return { ...this.emptyRead(range, markers), buckets: [], timezone, weekStartsOn };
  }

  async readWorkouts({ range }: Request) {
    // The request names no markers, so a fixed one stands in the unsupported list.
    return { ...this.emptyRead(range, ["workouts"]), workouts: [], hasMore: false };
  }

  async readSleepSessions({ range }: Request) {
    return { ...this.emptyRead(range, ["sleep"]), sessions: [], hasMore: false };
  }

  async readCharacteristics() {
    return { characteristics: {}, unsupported: this.unsupported(["characteristics"]) };
  }

  async readRecord(_marker: Marker, _recordId: string) {
    return null;
  }

  async readChanges(_request: Request<{ markers: Marker[] }>) {
    return { upserted: [], deletedIds: [], hasMore: false, requiresResync: false };
  }

  async writeSamples(entries: Request<{ marker: Marker }>[]) {
    return this.refusedWrite(entries.map(({ marker }) => marker));
  }

  async writeWorkout(_workout: Request) {
    return this.refusedWrite(["workouts"]);
  }

  async updateRecords(_records: Request<{ marker: Marker }>[]) {
    // Gives one entry for the operation as a whole, and no result for each record.
    return { written: [], results: [], unsupported: this.unsupported(["update"]) };
  }

  async deleteRecords(records: Request<{ marker: Marker }>[]) {
    const reason = { code: "capability_unsupported", error: notSupported };
    // The reason is spread last, so it wins over fields of the same name in the record, whose
    // other fields go back to the caller.
    return { deleted: [], failed: records.map((record) => ({ ...record, ...reason })) };
  }

  private emptyRead(range: unknown, markers: Marker[]) {
    // Nothing narrows the range, so the effective one is the requested one.
    return { requestedRange: range, effectiveRange: range, unsupported: this.unsupported(markers) };
  }

  private refusedWrite(markers: Marker[]) {
    return {
      written: [],
      results: markers.map((marker, index) => ({ index, marker, ok: false, error: notSupported })),
      unsupported: this.unsupported(markers),
    };
  }

  /**
   * Keeps order and duplicates, with one entry for each marker given; an empty list gives an empty
   * list.
   */
  private unsupported(markers: Marker[]) {
    return markers.map((marker) => ({ marker, reason: notSupported, platform: this.platform }));
  }
}
