/*
 * Opens an OpenApp on fake stores for a test and hands back the means to drive it. Rows reach the
 * app through the callbacks that it registers with watchQuery, and its requests reach `post`. The
 * app is opened, given its first rows, and closed when the test finishes, so openTestApp must be
 * called inside a running test.
 */
import { runInAction } from "mobx";
import { onTestFinished, vi } from "vitest";
import type { SqlRow } from "../../../sync/engine.ts";
import { type FakeStores, testAuth, testRuntime } from "../../testing.ts";
import { OpenApp } from "./open-app.ts";
import type { AppRuntimeRow } from "./preview-intent.ts";

const appId = "0f8fad5b-d9cb-469f-a165-70867728950e";

const config = {
  components: [{ name: "Board", type: "ui", path: "components/board" }],
  skills: [],
};

export const uiRow: AppRuntimeRow = {
  id: "ui",
  mode: "preview",
  component_name: "Board",
  component_type: "ui",
  desired_state: "stopped",
  observed_state: "stopped",
  updated_at: 1,
};

/** An app with a page, on a computer that is there. `post` hears what is asked of the service, by its path. */
export function openTestApp({
  item = {},
  rows = [uiRow],
  fakes = {},
}: {
  /**
   * Columns laid over the default drive row, in this delivery and later ones.
   */
  item?: SqlRow;
  rows?: AppRuntimeRow[];
  /**
   * Replaces whole stores and doesn't merge into them: a `db` given here must bring its own
   * watchQuery, or the tell functions reach nobody.
   */
  fakes?: FakeStores;
} = {}) {
  const deliver: ((rows: SqlRow[]) => void)[] = [];
  const written = { rows: [], rowsAffected: 1, changes: 1 };
  const post = vi.fn(async (path: string): Promise<object> => {
    return path.endsWith("/preview-access") ? { token: "t" } : {};
  });
  const runtime = testRuntime(
    {
      db: {
        watchQuery: (_build, onRows) => {
          deliver.push(onRows);
          return () => {};
        },
        insert: async () => written,
        update: async () => written,
      },
      panes: { isTabShown: () => true, tabStores: [] },
      computerSettings: {
        isRead: true,
        rowsById: new Map([["c", { id: "c" } as never]]),
        displayState: () => "online",
      },
      ...fakes,
    },
    {
      auth: testAuth("api-token"),
      apiUrl: "http://localhost:4000",
      fetch: async (url) => {
        const answer = await post(new URL(String(url)).pathname);
        // A test can make `post` return a Response to set a status such as a failure; a plain
        // object is sent as JSON.
        return answer instanceof Response ? answer : Response.json(answer);
      },
    },
  );
  const app = new OpenApp(runtime, { id: "tab", mockMode: null }, "space", appId);
  app.init();
  // The place is the order in which the app opens its watches: drive row, runtime rows, jobs. A
  // change of that order sends rows to the wrong store, and a place without a watch drops them
  // silently.
  const deliverTo = (place: number) => (rows: SqlRow[]) =>
    runInAction(() => deliver[place]?.(rows));
  const [tellDrive, tellRows, tellJobs] = [deliverTo(0), deliverTo(1), deliverTo(2)];
  // Each row is filled up from uiRow, so a test names just what differs. Called without rows it
  // delivers an empty list.
  const tell = (...changed: SqlRow[]) => tellRows(changed.map((row) => ({ ...uiRow, ...row })));
  const app_config = JSON.stringify(config);
  const known = { name: "Ideas", app_config, commit_hash: "abc", checkout_computer_id: "c" };
  // Starts again from the defaults each time, so a change told earlier is lost unless it is told
  // again.
  const tellItem = (changed: SqlRow) => tellDrive([{ id: appId, ...known, ...item, ...changed }]);
  // One action around both, so that reactions see the drive row and the runtime rows together.
  runInAction(() => {
    tellItem({});
    tellRows(rows);
  });
  onTestFinished(() => app.close());
  return { app, post, tell, tellItem, tellJobs };
}
