/*
 * Runs the connectors, their form, attempts and removals against a fake database and a fake
 * service, without any view. `openConnectors` keeps the callbacks that the runtime registers for
 * rows, so a test delivers catalogue and accounts by hand and in the order it wants. Requests are
 * answered from `answers`, which tests change between steps, and are logged in `requests`. The
 * clock is fake as well, so waiting means advancing it.
 */
import { observable, runInAction } from "mobx";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { SqlRow } from "../../../sync/engine.ts";
import type { OnRows } from "../../ground/db/query.ts";
import { type FakeStores, testAuth, testRuntime } from "../../testing.ts";
import { connectorsOf } from "./connectors.ts";

// `void` drops the return value, because Vitest would run a returned function as cleanup. The real
// timers come back when a test that called `openConnectors` finishes.
beforeEach(() => void vi.useFakeTimers());

/**
 * Only the token is required, so a form with an empty address can still be sent.
 */
const fields = [
  { key: "address", label: "Address" },
  { key: "token", label: "Token", required: true, secret: true },
];

/**
 * `definition` is spread over the default setup, so a `setup` in it replaces that one whole.
 * `more` does the same for the columns of the row, `source` included.
 */
function connector(id: string, definition: object = {}, more: SqlRow = {}): SqlRow {
  const source = '{"type":"system"}';
  const setup = { type: "page" };
  return { id, slug: id, source, definition: JSON.stringify({ setup, ...definition }), ...more };
}

/** The connectors of a space, with answers of the service by the last part of their routes. */
async function openConnectors(...catalog: SqlRow[]) {
  const watches = new Map<string, OnRows>();
  const answers: Record<string, () => unknown> = {};
  const requests: string[] = [];
  const runtime = testRuntime(
    {
      db: {
        watchRows(sql: string, _params: unknown, onRows: OnRows) {
          // Keyed by the first table that the query names: `FROM apps` is kept under "apps". A
          // later watch on the same table replaces the earlier one.
          watches.set(/FROM (\w+)/.exec(sql)?.[1] ?? "", onRows);
          return () => {};
        },
      },
      session: { user: { id: "ada", email: "" } },
      space: observable({ currentSpaceId: "home" }),
    } as FakeStores,
    {
      auth: testAuth("token"),
      fetch: async (input, init) => {
        const { pathname } = new URL(String(input));
        // The path of a DELETE ends with the id of the account, which no test could use as a fixed
        // key, so the method names it. Other paths end in a word: `/installations/a/start` becomes
        // "start".
        const route = init?.method === "DELETE" ? "delete" : (pathname.split("/").at(-1) as string);
        requests.push(`${route} ${init?.body ?? ""}`);
        // A route without an answer gets an empty object with status 200, so `reconcile` needs no
        // setup. An answer may also be a promise, or a whole `Response` when a test needs a
        // failing status.
        const answer = (await answers[route]?.()) ?? {};
        return answer instanceof Response ? answer : Response.json(answer);
      },
    },
  );
  const connectors = connectorsOf(runtime);
  onTestFinished(() => {
    connectors.attempts.endAll();
    vi.useRealTimers();
  });
  // Must come before the first delivery: `deliver` silently drops the rows of a table that nobody
  // watches yet.
  void connectors.items;
  await Promise.resolve();
  const deliver = (table: string, rows: SqlRow[]) => runInAction(() => watches.get(table)?.(rows));
  deliver("apps", catalog);
  deliver("drive_items", []);
  const toast = vi.spyOn(runtime.toast, "error");
  // An account that works, unless `more` overrides its columns.
  const account = (id: string, app_id: string, more: SqlRow = {}) => ({
    id,
    app_id,
    app_installation_state: "installed",
    app_installation_identity: '{"displayName":"Ada"}',
    ...more,
  });
  // Each call stands for the whole table, so an account that is left out is gone from the
  // database.
  const installed = (...rows: SqlRow[]) => deliver("drive_items", rows);
  return { account, answers, connectors, installed, requests, runtime, toast };
}

const ids = (items: readonly { id: string }[]) => items.map(({ id }) => id).join(" ");

test("what is connected, popular and to come has its place, and a search finds all", async () => {
  const { account, connectors, installed, runtime } = await openConnectors(
    connector("e", { categories: ["notes"] }),
    connector("d", { categories: ["notes"] }, { publisher: "Zed" }),
    connector("c", { categories: ["notes"] }, { availability: "coming_soon" }),
    connector("b", { categories: ["notes", "my-mail"] }),
    connector("a", { categories: ["notes", "popular"] }),
    connector("y", { categories: ["popular"] }),
    connector("x", { categories: ["notes"] }),
    connector("app", {}, { source: '{"type":"git"}' }),
  );
  installed(account("1", "x"));
  expect(ids(connectors.installedItems)).toBe("x");
  // The popular "a" and "y" lead, and the rest follow by name. "x" is missing because it has an
  // account, "c" because it is still to come, and "app" because it is no connector.
  expect(ids(connectors.recommendedItems)).toBe("a y b d e");
  const sections = () =>
    connectors.categorySections.map(({ title, items, hasMore }) => [title, ids(items), hasMore]);
  const others = [
    ["My Mail", "b", false],
    ["Other", "y", false],
  ];
  // Five connectors on offer have "notes" and four show at first, so there is more. "y" is only
  // popular, which is no category, and falls under "Other". The two sections of one connector each
  // are ordered by key.
  expect(sections()).toEqual([["Notes", "a b d e", true], ...others]);
  // Raises the limit from 4 to 8, which brings in "c", last because it can't be connected yet.
  connectors.showMoreCategory("notes");
  expect(sections()).toEqual([["Notes", "a b d e c", false], ...others]);

  const before = connectors.items;
  installed(account("1", "x"), account("2", "b"));
  // "b" has gained an account, and "x" got a new row even though it reads the same. The others
  // must remain the same objects, or their cards would be drawn again.
  expect(connectors.items.filter((item, at) => item !== before[at]).map(({ id }) => id)).toEqual([
    "b",
    "x",
  ]);
  // Matches the publisher of "d", regardless of case and of the spaces around the text.
  runtime.connections.setSearchQuery(" ZED ");
  expect(ids(connectors.visibleItems)).toBe("d");
});

// Without `maxInstallations` one account fills a connector, while null sets no limit. In the
// fourth case 1 of 2 places is taken, so there is room, yet a setup of "none" rules out adding an
// account. In the last one the failed account without an identity decides the button before room
// is looked at.
test.each([
  [{}, [], "connect", true],
  [{}, [{}], "installed", false],
  [{ maxInstallations: null }, [{}, {}], "connect_another", true],
  [{ setup: { type: "none" }, maxInstallations: 2 }, [{}], "connect_another", false],
  [
    { maxInstallations: null },
    [{}, { app_installation_state: "failed", app_installation_identity: null }],
    "retry_connect",
    true,
  ],
] as const)(
  "with %j, and the accounts %j, the button says %s",
  async (definition, rows, action, canAddAccount) => {
    const { account, connectors, installed } = await openConnectors(connector("a", definition));
    installed(...rows.map((row, at) => account(String(at), "a", row)));
    expect(connectors.find("a")).toMatchObject({ action, canAddAccount });
  },
);

test("a form names what is missing, and keeps what was typed until the account is there", async () => {
  const setup = { type: "form", fields };
  const { answers, connectors, requests } = await openConnectors(connector("a", { setup }));
  const { credentials } = connectors;
  answers.start = () => ({ type: "form" });
  answers.submit = () => Response.json({ error: "Not accepted" }, { status: 400 });
  connectors.runPrimaryAction("a");
  // `runPrimaryAction` doesn't hand back the attempt's promise, so the test waits for the form
  // itself.
  await vi.waitFor(() => expect(credentials.connector?.id).toBe("a"));
  credentials.setValue("token", "  ");
  await credentials.submit();
  // Blanks count as missing. The single request is `start`, so nothing was submitted.
  expect([credentials.error, requests.length]).toEqual(["Token is required.", 1]);

  credentials.setValue("token", "t");
  await credentials.submit();
  // A refusal keeps both the typed values and the attempt, so the user can correct the form and
  // send it again.
  expect(credentials).toMatchObject({ error: "Not accepted", values: { token: "t" } });
  expect(connectors.find("a")?.action).toBe("connecting");

  answers.submit = () => ({ identity: { displayName: "Ada", descriptor: "Work" } });
  expect(await credentials.submit()).toBe(true);
  expect(requests.at(-1)).toBe('submit {"definitionId":"a","values":{"token":"t"}}');
  expect(credentials.connector).toBeNull();
  // No row was delivered for this account; it shows from the answer alone.
  expect(connectors.find("a")?.accounts).toMatchObject([{ name: "Ada", detail: "Work" }]);
});

test("what was typed for an account goes only when the user says so, or with the space", async () => {
  const setup = { type: "form", fields };
  const { answers, connectors, runtime } = await openConnectors(
    connector("a", { setup }),
    connector("b", { setup }),
  );
  const { customize, settings } = runtime;
  const { credentials } = connectors;
  answers.start = () => ({ type: "form" });
  customize.isOpen = true;
  const type = async (id: string) => {
    await vi.waitFor(() => expect(credentials.connector?.id).toBe(id));
    credentials.setValue("token", "t");
  };
  const shown = () => [customize.isOpen, settings.isOpen, credentials.values.token];
  void connectors.attempts.connect("a");
  void connectors.attempts.connect("b");
  await type("a");
  // With text in the form, opening the settings only asks first: the pane stays shut and the text
  // stays until the question is answered.
  settings.open();
  expect(shown()).toEqual([true, false, "t"]);
  credentials.answerDiscard(false);
  expect(shown()).toEqual([true, false, "t"]);
  // Closing asks too. Saying yes cancels the attempt for "a", which makes way for "b".
  credentials.close();
  credentials.answerDiscard(true);

  // Its form has waited for the first one.
  await type("b");
  settings.open();
  credentials.answerDiscard(true);
  // The same yes lets the held-back step run, so the settings are open now and the text is gone.
  expect(shown()).toEqual([false, true, undefined]);

  settings.close();
  customize.isOpen = true;
  void connectors.attempts.connect("a");
  await type("a");
  runtime.panes.closeAppSurfaces();
  expect(shown()).toEqual([true, false, "t"]);
  // A change of space doesn't wait for an answer, even though the question from the line before is
  // still open.
  runInAction(() => Object.assign(runtime.space, { currentSpaceId: "work" }));
  expect(shown()).toEqual([false, false, undefined]);
});

test("a page outside is waited for until its time is over, but not once the user gives up", async () => {
  const { answers, connectors, requests, runtime, toast } = await openConnectors(connector("a"));
  const { attempts } = connectors;
  const url = "https://mail.example/";
  const open = vi.spyOn(runtime.utils, "openSystemBrowser");
  answers.start = () => {
    // Reckoned from the fake clock at each start, so each attempt gets a minute of its own.
    const expiresAt = new Date(Date.now() + 60_000).toISOString();
    return { type: "redirect", url, expiresAt };
  };
  answers.status = () => Response.json({}, { status: 503 });
  const late = attempts.connect("a");
  // A second attempt for the same connector is turned down while the first one runs.
  expect(await attempts.connect("a")).toBe(false);
  await vi.advanceTimersByTimeAsync(59_000);
  // After 59 of the 60 seconds the page has opened once, and the failing status requests have
  // neither ended the wait nor shown an error.
  expect([open.mock.calls, toast.mock.calls]).toEqual([[[url]], []]);
  await vi.advanceTimersByTimeAsync(3000);
  // At 62 seconds the time is over: the attempt resolves to false and the user is told once.
  expect([await late, toast.mock.calls.length]).toEqual([false, 1]);

  const givenUp = attempts.connect("a");
  await vi.advanceTimersByTimeAsync(1000);
  // While the button says "connecting", pressing it cancels.
  connectors.runPrimaryAction("a");
  expect(connectors.find("a")?.action).toBe("connect");
  const asked = requests.length;
  await vi.advanceTimersByTimeAsync(9000);
  // Nine more seconds bring no further request, so giving up also stops the asking.
  expect([await givenUp, requests.length]).toEqual([false, asked]);

  const connected = attempts.connect("a");
  answers.status = () => ({ phase: "complete", identity: { displayName: "Ada" } });
  await vi.advanceTimersByTimeAsync(3000);
  expect([await connected, connectors.find("a")?.accounts[0]?.name]).toEqual([true, "Ada"]);
});

test("leaving the space ends what is being connected there", async () => {
  const { answers, connectors, runtime } = await openConnectors(connector("a"));
  // Never answers, so only the change of space can end the attempt.
  answers.start = () => new Promise(() => {});
  void connectors.attempts.connect("a");
  expect(connectors.attempts.has("a")).toBe(true);
  runInAction(() => Object.assign(runtime.space, { currentSpaceId: "work" }));
  expect(connectors.attempts.has("a")).toBe(false);
});

test("an account that can't be disconnected stays and says so", async () => {
  const { account, answers, connectors, installed, toast } = await openConnectors(connector("a"));
  installed(account("1", "a"));
  const accounts = () => connectors.find("a")?.accounts.map(({ state }) => state);
  answers.delete = () => Response.json({ error: "Not now" }, { status: 500 });
  const failed = connectors.removals.disconnect("1");
  // Shows before the service has answered.
  expect(accounts()).toEqual(["disconnecting"]);
  // The elements are evaluated from left to right, so the accounts are read after the request has
  // failed.
  expect([await failed, accounts()]).toEqual([false, ["disconnect_error"]]);
  expect(toast).toHaveBeenCalledWith("Not now");

  answers.delete = () => ({});
  answers.reconnect = () => ({ type: "redirect", url: "https://mail.example/" });
  void connectors.attempts.reconnect("a", "1");
  expect(connectors.find("a")?.action).toBe("connecting");
  // Disconnecting also ends the reconnection that was under way for this account; otherwise the
  // button would still say "connecting".
  expect([await connectors.removals.disconnect("1"), accounts()]).toEqual([true, []]);
  expect(connectors.find("a")?.action).toBe("connect");
});

test("accounts stay as the user has just made them while only other rows arrive", async () => {
  const { account, answers, connectors, installed, runtime } = await openConnectors(
    connector("a"),
    connector("b"),
  );
  const shown = () => ids(connectors.installedItems);
  answers.start = () => ({ type: "complete" });
  await connectors.attempts.connect("a");
  installed(account("1", "b"));
  // The rows don't contain the new account of "a" yet, and it must not vanish because of that.
  expect(shown()).toBe("a b");

  // The id was not chosen by the test, so it is read from the catalogue, where the new account
  // stands last. The rows below need it to mean the same account.
  const [id = ""] = connectors.runtime.apps.catalog?.installs.map((row) => row.id).slice(-1) ?? [];
  installed(account("1", "b"), account(id, "a"));
  await connectors.removals.disconnect("1");
  installed(account("1", "b"), account(id, "a", { name: "New" }));
  // The rows still list account "1", but it was just disconnected here and must not come back with
  // a change to another row.
  expect(shown()).toBe("a");
  // Now the rows agree with both changes made here, and from then on they alone decide again.
  installed(account(id, "a"));
  // Somebody else has disconnected the one and connected the other again.
  installed(account("1", "b"));
  expect(shown()).toBe("b");

  await connectors.attempts.connect("a");
  runInAction(() => Object.assign(runtime.space, { currentSpaceId: "work" }));
  // An account just made in one space must not show in the next, even when no row speaks against
  // it.
  installed();
  expect(shown()).toBe("");
});
