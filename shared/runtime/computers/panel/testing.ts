import { observable, runInAction } from "mobx";
import { vi } from "vitest";
import type { SqlRow } from "../../../sync/engine.ts";
import { type FakeStores, replaceMembers, testRuntime } from "../../testing.ts";

/** What the service answers to a request: a body with status 200, a whole `Response`, or what the function throws. */
type Answer = (request: string, json: unknown) => unknown;

/** The panel of a page in the space "home" with one computer, the cloud computer "c", and all that it asks and tells. */
export async function openTestPanel(answer: Answer = () => ({}), fakes: FakeStores = {}) {
  const requests: string[] = [];
  const toasts: string[] = [];
  const row = observable<SqlRow>({ id: "c", label: "Blue", type: "vorn-sandbox", updated_at: 1 });
  const ask = (verb: string) =>
    vi.fn(
      async (
        route: string,
        { param = {}, json }: { param?: Record<string, string>; json?: unknown } = {},
      ) => {
        const path = route.replace(/:(\w+)/g, (_, name) => param[name] ?? "");
        requests.push(`${verb} ${path}`);
        const answered = await answer(`${verb} ${path}`, json);
        return answered instanceof Response ? answered : Response.json(answered);
      },
    );
  const rpc = { get: ask("GET"), post: ask("POST"), patch: ask("PATCH"), delete: ask("DELETE") };
  const runtime = testRuntime({
    db: {
      update: vi.fn(async () => ({ rowsAffected: 1 }) as never),
      delete: vi.fn(async () => ({}) as never),
      getAll: vi.fn(async () => [{ id: "membership" }]),
      watchRows: () => () => {},
    },
    space: { currentSpaceId: "home" },
    ...fakes,
  });
  const { api, computerSettings, toast } = runtime;
  replaceMembers(api, { rpc });
  replaceMembers(computerSettings, {
    get displayComputers() {
      return [{ ...row }];
    },
  });
  toast.setRenderer({
    present: ({ type, message }) => void toasts.push(`${type}: ${message}`),
    dismiss: () => {},
  });
  const changeRow = (columns: SqlRow) => runInAction(() => Object.assign(row, columns));
  return { runtime, panel: await computerSettings.openPanel(), requests, toasts, changeRow };
}
