/*
 * Runs whole page runtimes against a test service and real database files, and checks what a
 * change of identity leaves behind: who is active, which token is in use, which files and stored
 * keys remain. The setup signs in two users and saves their accounts on one device, whose storage
 * and folder the tabs of a test share by default. Requests pass through a wrapper that logs their
 * paths and can hold them back, so a test decides which answer comes late. A table covers the ways
 * out of a user's session; single tests then cover starts, failures, late answers and log-outs.
 * The teardown closes the tabs before the service and the folder go.
 */
import { closeSync, mkdtempSync, openSync, readdirSync, rmSync, writeSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { reaction } from "mobx";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { TestService } from "#platform/service/contract.ts";
import { signIn, type TestUser } from "#platform/service/sync/testing.ts";
import { ask } from "#platform/service/test-requests.ts";
import { startTestService } from "#platform/service/testing.ts";
import { NodeSqlite } from "#platform/sync-engine/node/node-sqlite.ts";
import { createSyncEngineTwin } from "#platform/sync-engine/node/twin.ts";
import { until } from "#platform/sync-engine/testing.ts";
import type { AppRuntime } from "../app-runtime.ts";
import { deleteThreads } from "../conversation/thread/list/delete-threads.ts";
import type { RuntimeOptions } from "../runtime-options.ts";
import { memoryStorage, replaceMembers, testRuntime } from "../testing.ts";
import { AuthClient } from "./auth/auth-client.ts";
import { deleteAccount } from "./delete-account.ts";

let service: TestService;
let anna: TestUser;
let ben: TestUser;
/** What all tabs share. */
let device: Pick<RuntimeOptions, "storage" | "loadSyncEngine"> & { folder: string };
/** What a request to a path waits for before it is sent. */
let obstacles: Record<string, (() => Promise<unknown>) | undefined>;
/**
 * Paths in the order they were asked for, from all tabs of a test. A request is logged before its
 * obstacle is awaited, so one that is held back, or never sent, counts too.
 */
let requests: string[];
/**
 * Filled by newTab for the teardown. The first entry is the tab of the setup, so a test finds its
 * latest one at the end of the list.
 */
let tabs: AppRuntime[];

beforeEach(async () => {
  service = await startTestService();
  service.clock.time = Date.now();
  [anna, ben] = await Promise.all([signIn(service.url, "anna"), signIn(service.url, "ben")]);
  const folder = mkdtempSync(join(tmpdir(), "session-"));
  const engine = createSyncEngineTwin({ folder });
  device = { folder, storage: memoryStorage(), loadSyncEngine: async () => engine };
  // Has to come before newTab, which adds to the list of tabs. A fresh object also drops any hold
  // that the test before has left unused.
  [obstacles, requests, tabs] = [{}, [], []];
  // This tab is never started. It serves to save both accounts on the shared device, so that the
  // tabs a test opens find anna and ben signed in.
  const { accounts } = newTab();
  for (const { userId, email, sessionToken } of [anna, ben]) {
    await accounts.save({ id: userId, email }, sessionToken);
  }
});

afterEach(async () => {
  // Goes first, so that no step of the closing waits on a faked clock that nobody moves any more.
  vi.useRealTimers();
  vi.restoreAllMocks();
  for (const tab of tabs) {
    // Begun before the tab closes and awaited after its token is gone. As the loop waits for it,
    // the service and the folder outlast the closing of all tabs.
    const closing = tab.db.resetEngine();
    tab.close();
    tab.auth.clearToken();
    await closing;
  }
  await service.close();
  rmSync(device.folder, { recursive: true });
});

/**
 * Makes a tab without starting it, so that a test can still replace its members. The given options
 * come last and win over the shared device, the fetch and the auth client.
 */
function newTab(options: Partial<RuntimeOptions> = {}): AppRuntime {
  const send: typeof fetch = async (url, init) => {
    const { pathname } = new URL(String(url));
    requests.push(pathname);
    // Looked up at the time of the request, so a test can set or lift an obstacle while the tab
    // runs. One that rejects makes the request fail unsent; one that never resolves keeps it
    // waiting for good.
    await obstacles[pathname]?.();
    return fetch(url, init);
  };
  const urls = { apiUrl: service.url, syncServiceUrl: service.url };
  const tab = testRuntime(
    // Without an assistant no main thread is made, and all uploads are the test's own.
    {
      agents: { agents: [] },
      mux: {
        connect() {},
        disconnect() {},
        retryNow() {},
        registerChannel() {},
        unregisterChannel() {},
      },
    },
    { ...device, ...urls, auth: new AuthClient(), fetch: send, ...options },
  );
  tabs.push(tab);
  return tab;
}

/**
 * With nothing stored it ends with nobody active. A test that needs other members or options
 * passes in a tab of its own.
 */
async function start(tab = newTab()): Promise<AppRuntime> {
  await tab.accounts.init();
  await tab.init();
  return tab;
}

/**
 * An enter answers "ok" even without a network, so its result says nothing of the connection. The
 * wait below makes sure that the user's data has come before a test acts on it.
 */
async function tabOf(user: TestUser): Promise<AppRuntime> {
  const tab = await start();
  await tab.session.enter(user.userId);
  await until(() => tab.syncStatus.connected && tab.syncStatus.hasSynced);
  return tab;
}

/** Holds back the next request to a path; resolves, once it waits, with what lets it go. */
function hold(path: string): Promise<() => void> {
  // The outer resolver serves as the executor of the inner promise: it is called with the inner
  // resolve and hands just that to whoever awaits the hold. Calling it lets the request go.
  return new Promise((isHeld) => {
    obstacles[path] = () => {
      // Lifted before the wait begins, so one request alone is held; the next to the same path,
      // perhaps of another account, goes straight through.
      obstacles[path] = undefined;
      return new Promise<void>(isHeld);
    };
  });
}

/**
 * A fetch that gets no answer rejects with a TypeError instead of giving a response. The page must
 * take this for a lost network, not for a refusal that ends the session.
 */
const unreachable = () => Promise.reject(new TypeError("Failed to fetch"));
/**
 * Goes past the tabs straight to the service, so a page learns of it only when one of its own
 * requests is refused. The token on the device stays as it was.
 */
const endAtService = (user: TestUser) =>
  ask(service.url, "POST /auth/sign-out", null, user.sessionToken);
/**
 * The service gives out the ids, so tests compare names. The table is built at each call because
 * the users change with each test; an unknown or absent id gives undefined.
 */
const nameOf = (userId?: string) => ({ [anna.userId]: "anna", [ben.userId]: "ben" })[userId ?? ""];
/**
 * Reads the subject from the payload, the second of the token's parts between dots. Without a
 * token the answer is undefined, as it is for a subject that is neither anna nor ben.
 */
const ownerOf = (token: string | null) =>
  token ? nameOf(JSON.parse(atob(token.split(".")[1] ?? "")).sub) : undefined;
/**
 * A file "user-" plus anna's id plus ".db" gives "anna". A name that does not fit, or an id of
 * neither user, falls out of the list; so the computer's database does not show up here.
 */
const filesOnDevice = () =>
  readdirSync(device.folder).flatMap((file) => nameOf(/user-(.*)\.db$/.exec(file)?.[1]) ?? []);

/**
 * Must run before the computer is entered: without a machine token the change ends as
 * "no-computer" and touches nothing.
 */
function linkComputer({ auth, computer }: AppRuntime) {
  return replaceMembers(computer, {
    hasMachineToken: true,
    deviceComputerId: "c1",
    // The computer's source of tokens fails as without a network, so what these tests see of it
    // works from the local database alone.
    configureComputerAuth: () => auth.configureCustomTokenSource(unreachable),
  });
}

/**
 * For tests that provoke a failed start, which is written to the console. The teardown restores
 * the console.
 */
function silenceErrors() {
  return vi.spyOn(console, "error").mockReturnValue();
}

/**
 * One change that starts from anna, active and synced. A field left out stands for the usual
 * outcome: both accounts signed in, anna's file alone on the device, and the work belonging to
 * whoever is active.
 */
interface Transition {
  /**
   * What it resolves to is compared with the answers; where none are given it must resolve to
   * undefined.
   */
  act(tab: AppRuntime): Promise<unknown>;
  answers?: unknown;
  /** Each identity that the page has after anna, with null for none. */
  path: (string | null)[];
  signedIn?: string[];
  files?: string[];
  /** Whose unfinished work the page holds, if not that of the user it has then. */
  owner?: string;
}

const transitions: Record<string, Transition> = {
  "the same user again": {
    // An identity that is already running is not left and entered anew. Its token is set again and
    // nothing else changes, hence the empty path.
    act: ({ session }) => session.enter(anna.userId),
    answers: "ok",
    path: [],
  },
  "another user": {
    act: ({ session }) => session.enter(ben.userId),
    answers: "ok",
    path: [null, "ben"],
    files: ["anna", "ben"],
  },
  "two users at once": {
    // Changes take turns, so ben is entered in full and left again before anna comes back. The
    // last call wins, and neither is skipped.
    act: ({ session }) => Promise.all([session.enter(ben.userId), session.enter(anna.userId)]),
    answers: ["ok", "ok"],
    path: [null, "ben", null, "anna"],
    files: ["anna", "ben"],
  },
  "an account without a token": {
    // Credentials are looked up before the page is cleared for the next user. Without a token the
    // change ends there, and anna stays as she was.
    act: ({ accounts, session }) =>
      accounts.clearToken(ben.userId).then(() => session.enter(ben.userId)),
    answers: "logged-out",
    path: [],
    signedIn: ["anna"],
  },
  "a token without an account": {
    act: ({ session, storage }) => {
      // A token alone is not enough, as an email is needed too. No account has eve's id, and the
      // user remembered in the storage is anna, so the lookup finds nobody.
      storage.set("tovane_local_web_token_eve", "token");
      return session.enter("eve");
    },
    answers: "logged-out",
    path: [],
  },
  "an account whose session has ended": {
    // The device still holds ben's token, so the page goes over to him before the service refuses
    // it. The refusal takes his token but not his database, and his unfinished work stays with the
    // page because he did not ask to leave.
    act: ({ session }) => endAtService(ben).then(() => session.enter(ben.userId)),
    answers: "logged-out",
    path: [null, "ben", null],
    signedIn: ["anna"],
    files: ["anna", "ben"],
    owner: "ben",
  },
  "another user without a network": {
    act: ({ session }) => {
      // No answer is not a refusal: ben stays active on his local database, and his token is kept.
      obstacles["/auth/token"] = unreachable;
      return session.enter(ben.userId);
    },
    answers: "ok",
    path: [null, "ben"],
    files: ["anna", "ben"],
  },
  nobody: { act: ({ session }) => session.exit(), path: [null] },
  "nobody, as the service has ended the session": {
    // Unlike an exit this takes the token away; unlike a log-out it keeps the database and anna's
    // unfinished work.
    act: ({ session }) => session.signOutInvalidSession(),
    path: [null],
    signedIn: ["ben"],
    owner: "anna",
  },
  "nobody, by logging out": {
    act: async ({ session }) => {
      await session.logOut();
      // Asked with the old token and past the page: the 401 shows that the log-out has ended the
      // session at the service too, not just on the device.
      return (await ask(service.url, "GET /auth/token", null, anna.sessionToken)).status;
    },
    answers: 401,
    path: [null],
    signedIn: ["ben"],
    files: [],
  },
  "nobody, by deleting the account": {
    act: async (tab) => {
      await deleteAccount(tab);
      // The account may go from the list a moment after the deletion has resolved, so the list is
      // awaited before it is compared.
      await until(() => !tab.accounts.findById(anna.userId));
    },
    path: [null],
    signedIn: ["ben"],
    files: [],
  },
  "another user during a log-out": {
    // The log-out has the first turn, and its last steps, the reset of the gate among them, belong
    // to that turn. So they cannot fall into the session of ben, who enters after it.
    act: ({ session }) => Promise.all([session.logOut(), session.enter(ben.userId)]),
    answers: [undefined, "ok"],
    path: [null, "ben"],
    signedIn: ["ben"],
    files: ["ben"],
  },
  "a computer that is not linked": {
    act: ({ session }) => session.enterComputer(),
    answers: "no-computer",
    path: [],
  },
  "the computer": {
    act: (tab) => {
      linkComputer(tab);
      return tab.session.enterComputer();
    },
    answers: "ok",
    path: [null, "computer"],
  },
};

test("a change of the account tells of no lost connection", async () => {
  const tab = await tabOf(anna);
  const { tabs: sidebar } = tab.panes.sidebarPins;
  // As some time after the start, whose first seconds tell nothing of the line.
  sidebar.close();
  sidebar.init();
  const labels: (string | null)[] = [];
  onTestFinished(
    reaction(
      () => sidebar.connectionLabel,
      (label) => labels.push(label),
    ),
  );
  await tab.session.enter(ben.userId);
  await until(() => tab.syncStatus.connected);
  // The reaction logs a label even if it shows for a moment only, so an empty list means that none
  // came up between anna and ben.
  expect(labels).toEqual([]);
});

test.each(Object.entries(transitions))("from a user to %s", async (_, expected) => {
  const tab = await tabOf(anna);
  const { accounts, auth, db, session, storage } = tab;
  // A user shows as their name, a computer as "computer", nobody as null.
  const who = () => nameOf(session.user?.id) ?? session.activeSession?.type ?? null;
  const path: unknown[] = [];
  // Whoever hears of a change first finds neither the token nor the database of the one before.
  onTestFinished(reaction(who, (name) => path.push([name, auth.getAuthToken(), db.hasEngine])));

  expect(await expected.act(tab)).toEqual(expected.answers);
  // A reaction runs once the action around a change has ended. Null and false at each step show
  // that the old token and database went within that action, and that the next ones had not come
  // yet.
  expect(path).toEqual(expected.path.map((name) => [name, null, false]));
  expect(session.isLoading).toBe(false);
  expect(nameOf(session.ownerId ?? "")).toBe(expected.owner ?? nameOf(session.user?.id));
  const signedIn = accounts.accounts.filter(({ isLoggedIn }) => isLoggedIn);
  expect(signedIn.map(({ id }) => nameOf(id))).toEqual(expected.signedIn ?? ["anna", "ben"]);
  // Sorted because a folder is not listed in a fixed order; the expected names are in alphabetical
  // order too.
  expect(filesOnDevice().sort()).toEqual(expected.files ?? ["anna"]);
  const last = JSON.parse(storage.get("last_active_session") ?? "null");
  // What is stored has to agree with what is shown, since the next start goes by it.
  expect(nameOf(last?.userId) ?? last?.type ?? null).toBe(who());
});

/**
 * One test compares this string as a whole, so the order of its keys has to match what the session
 * stores.
 */
const lastWas = (user: TestUser) => JSON.stringify({ type: "user", userId: user.userId });

// What is stored, a function that gives the entries, and who is active afterwards. It is a
// function because ben's id is known only once the setup of a test has run.
test.each<[string, () => Record<string, string>, string | null]>([
  ["nothing", () => ({}), null],
  ["a user", () => ({ last_active_session: lastWas(ben) }), "ben"],
  ["only this window's user", () => ({ session_user: `{"id":"${ben.userId}"}` }), "ben"],
  ["something unreadable", () => ({ last_active_session: "{", session_user: "[]" }), null],
  ["an unknown user", () => ({ last_active_session: '{"type":"user","userId":"eve"}' }), null],
  ["a computer that is not linked", () => ({ last_active_session: '{"type":"computer"}' }), null],
])("starts without the service, having stored %s", async (_, stored, name) => {
  for (const [key, value] of Object.entries(stored())) device.storage.set(key, value);
  // Neither request is ever answered, so a start that waited for one of them would hang here.
  obstacles["/auth/token"] = obstacles["/auth/get-session"] = () => new Promise(() => {});
  const { session, syncStatus } = await start();
  expect([nameOf(session.user?.id) ?? null, session.isLoading]).toEqual([name, false]);
  // With nobody active the key must be gone, even if it held something unreadable or an unknown
  // user. With ben it is written, even if only the window's own user was stored.
  expect(device.storage.get("last_active_session")).toBe(name && lastWas(ben));
  if (name) await until(() => syncStatus.localReady);
});

test("a window of a user opens as theirs, though the device has been entered last", async () => {
  device.storage.set("last_active_session", '{"type":"computer"}');
  const tab = newTab();
  linkComputer(tab);
  tab.accounts.getUserForWindow = async () => ben.userId;
  expect((await start(tab)).session.user?.id).toBe(ben.userId);
});

test("a window that has gone on as the computer stays it, whoever is signed in", async () => {
  device.storage.set("last_active_session", '{"type":"computer"}');
  const openWindow = () => {
    const tab = newTab();
    linkComputer(tab);
    tab.accounts.getUserForWindow = async () => ben.userId;
    return start(tab);
  };
  const { session } = await openWindow();
  await session.enterComputer();
  // As from another window.
  device.storage.set("last_active_session", lastWas(anna));
  // Both other hints now point to a user: the last active session to anna, the window's user to
  // ben. What this window has chosen itself outweighs them.
  const reloaded = await openWindow();
  expect(reloaded.session.isLoggedInAsComputer).toBe(true);
  await reloaded.session.exit();
  expect(reloaded.session.isComputerWindow).toBe(false);
});

test("a page of the daemon is its computer", async () => {
  // Names a user, to show that a page launched by the daemon does not go by it.
  device.storage.set("last_active_session", lastWas(anna));
  const linked = newTab({ daemonLaunched: true });
  linkComputer(linked);
  expect((await start(linked)).session.isLoggedInAsComputer).toBe(true);
});

test.each([
  { meanwhile: "nothing happens", act: () => {}, isEntered: true },
  {
    meanwhile: "somebody begins to sign in",
    act: (tab: AppRuntime) => tab.session.requireAuth(),
    isEntered: false,
  },
])("waits for a late daemon 10 s; later it is its computer if $meanwhile", async (given) => {
  device.storage.set("last_active_session", '{"type":"computer"}');
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  const tab = newTab();
  let tellIdentity = () => {};
  const identity = new Promise<void>((resolve) => {
    tellIdentity = resolve;
  });
  tab.computer.loadComputerIdentity = () => identity;
  const started = tab.session.init();
  // 9,999 ms and 1 ms make the 10,000 of computerIdentityTimeoutMs. The page must still be loading
  // just before the limit and have given up at it; a change of that limit needs a change here.
  await vi.advanceTimersByTimeAsync(9_999);
  expect(tab.session.isLoading).toBe(true);
  await vi.advanceTimersByTimeAsync(1);
  await started;
  expect([tab.session.isLoading, tab.session.activeSession]).toEqual([false, null]);

  // While the gate's cover is visible, requireAuth opens no prompt, and the second case would not
  // differ from the first.
  replaceMembers(tab.accountGate, { fullscreenCoverVisible: false });
  given.act(tab);
  linkComputer(tab);
  const handoff = vi.spyOn(tab.accountGate, "enterComputerMode");
  tellIdentity();
  // Moves no time on, but lets the promises that hang on the identity run their course.
  await vi.advanceTimersByTimeAsync(0);
  expect(handoff).toHaveBeenCalledTimes(given.isEntered ? 1 : 0);
  await handoff.mock.results[0]?.value;
  expect(tab.session.isLoggedInAsComputer).toBe(given.isEntered);
});

test("the computer can be entered before its daemon has come up", async () => {
  const tab = await start();
  linkComputer(tab);
  let tellIdentity = () => {};
  tab.computer.loadComputerIdentity = () =>
    new Promise((resolve) => {
      tellIdentity = resolve;
    });
  const entering = tab.session.enterComputer();
  expect(tab.session.activeSession).toBeNull();
  // The identity is asked for before enterComputer first waits, so the resolver is already in
  // place when the call above has returned its promise.
  tellIdentity();
  expect(await entering).toBe("ok");
  expect(tab.session.activeSession).toEqual({ type: "computer", computerId: "c1" });
});

test("a start without a token connects at the first one that arrives", async () => {
  obstacles["/auth/token"] = unreachable;
  const { auth, session, syncStatus } = await start();
  await session.enter(anna.userId);
  expect([syncStatus.localReady, syncStatus.transportUp]).toEqual([true, false]);
  obstacles = {};
  await auth.refreshToken();
  await until(() => syncStatus.connected);
  // The try without a token and the later one with it must share one start; a second request would
  // mean that the connection was set up twice.
  expect(requests.filter((path) => path === "/sync/generation")).toHaveLength(1);
});

test("a start without a token ends when a later try is refused", async () => {
  const { accounts, auth, session } = await start();
  let comeOnline = () => {};
  const isOffline = vi.fn(() => true);
  auth.configureNetwork({
    isOffline,
    addOnlineListener(listener) {
      comeOnline = listener;
      return () => {};
    },
  });
  expect(await session.enter(anna.userId)).toBe("ok");
  // The page is offline and cannot notice. The refusal comes with the try that follows the return
  // of the network.
  await endAtService(anna);
  isOffline.mockReturnValue(false);
  comeOnline();
  await until(() => !accounts.findById(anna.userId)?.isLoggedIn);
  // Needs no wait of its own: a refused session is left before its token is cleared, so once the
  // account shows as signed out nobody is active any more.
  expect(session.activeSession).toBeNull();
});

test("a session that was ended elsewhere leads to its sign-in at the first refusal", async () => {
  const { accountGate, auth, session } = await start();
  await session.enter(anna.userId);
  // Gets a token while the session is still good, so that the refusal meets a session that is
  // running and not its start.
  await auth.initToken();
  await endAtService(anna);
  await auth.refreshToken();
  await until(() => accountGate.view === "login");
  expect([session.activeSession, accountGate.loginForUserId]).toEqual([null, anna.userId]);
});

test("requests made at once without a token ask for one, together with the start", async () => {
  const { api, session } = await start();
  const held = hold("/sync/generation");
  await session.enter(anna.userId, { awaitStart: false });
  await Promise.all([held, ...Array.from({ length: 20 }, () => api.fetch("/account/avatar"))]);
  // Twenty requests and the start itself are waiting for a token, and one request has to serve
  // them all.
  expect(requests.filter((path) => path === "/auth/token")).toHaveLength(1);
});

test("a start that is refused in the background ends at that account's sign-in", async () => {
  device.storage.set("last_active_session", lastWas(anna));
  await endAtService(anna);
  const { accountGate, authFlow, session } = await start();
  await until(() => accountGate.view === "login");
  expect([session.activeSession, authFlow.email]).toEqual([null, anna.email]);
});

test("a database that does not open is the start's error for a user, who can still log out", async () => {
  silenceErrors();
  const failure = new Error("disk full");
  const { session } = await start(newTab({ loadSyncEngine: () => Promise.reject(failure) }));
  expect(await session.enter(anna.userId)).toBe("ok");
  // The enter still answers "ok": a user stays active with the error shown, so that they can log
  // out or try again.
  expect(session.startupError).toBe(failure);
  // The next start tries the same again.
  expect(device.storage.get("last_active_session")).toBe(lastWas(anna));
  await session.logOut();
  expect([session.startupError, session.activeSession]).toEqual([null, null]);
});

/** Makes one table unreadable, in a file that nobody has open. */
function spoilDatabase(owner: string) {
  // Found by its ending, since a user's and a computer's file begin differently.
  const name = readdirSync(device.folder).find((file) => file.endsWith(`${owner}.db`)) ?? "";
  const path = join(device.folder, name);
  const sqlite = new NodeSqlite(path);
  const [table] = sqlite.run("SELECT rootpage FROM sqlite_schema WHERE name = 'spaces'").rows;
  sqlite.close();
  const file = openSync(path, "r+");
  // SQLite counts pages from 1, so with pages of 4096 bytes root page 5 begins at byte 16,384. The
  // text is 7 × 500 = 3,500 bytes and stays within that page; the file still opens, and reading
  // this one table fails.
  writeSync(file, "spoilt ".repeat(500), (Number(table?.rootpage) - 1) * 4096);
  closeSync(file);
}

test("a database of which a part is broken is the start's error too, and goes with a log-out", async () => {
  silenceErrors();
  const { session } = await tabOf(anna);
  await session.exit();
  spoilDatabase(anna.userId);
  expect(await session.enter(anna.userId)).toBe("ok");
  // The damage may show only when the table is read, after the enter has answered. Such a late
  // failure becomes the start's error as well.
  await until(() => session.startupError?.message.includes("malformed") ?? false);
  await session.logOut();
  expect([session.startupError, filesOnDevice()]).toEqual([null, []]);
});

test("a computer gets a new database in place of a broken one", async () => {
  silenceErrors();
  const tab = await start();
  const { accountGate, db, session } = tab;
  linkComputer(tab);
  await session.enterComputer();
  await session.exit();
  spoilDatabase("c1");
  await session.enterComputer();
  const read = () => db.getAll("SELECT name FROM spaces");
  // This read may be the first to meet the broken page. Its own error is of no interest; what
  // counts is that the session hears of it and fails the handoff.
  await read().catch(() => {});
  await until(() => accountGate.handoffError !== null);
  // The failed session has cleared the broken file on its way out, so this enter makes a new one,
  // whose table is empty.
  expect(await session.enterComputer()).toBe("ok");
  expect(await read()).toEqual([]);
});

test("a computer whose database does not open leads to the account gate", async () => {
  silenceErrors();
  device.storage.set("last_active_session", '{"type":"computer"}');
  const tab = newTab({ loadSyncEngine: () => Promise.reject(new Error("disk full")) });
  linkComputer(tab);
  const { accountGate, session } = await start(tab);
  expect([session.activeSession, session.startupError, session.isLoading]).toEqual([
    null,
    null,
    false,
  ]);
  expect([accountGate.open, accountGate.handoffError]).toEqual([
    true,
    "Could not open this computer. Try again.",
  ]);
  // Forgotten, so the next start does not run into the same failure; for a user the entry is kept.
  expect(device.storage.get("last_active_session")).toBeNull();
});

test.each([
  ["token", "/auth/token", false],
  ["refusal", "/auth/token", true],
  ["profile", "/auth/get-session", false],
  ["generation", "/sync/generation", false],
])("a late %s of the account before does nothing to the next", async (_, path, isEnded) => {
  const { auth, db, session, syncStatus } = await start();
  const held = hold(path);
  await session.enter(anna.userId, { awaitStart: false });
  const release = await held;
  // The held request has not been sent yet, so once it is let go the service refuses it. The
  // refusal concerns anna, while ben is active.
  if (isEnded) await endAtService(anna);
  await session.enter(ben.userId);
  await until(() => syncStatus.connected);
  // Watched only once ben is connected, so a call from here on could come only from an answer to
  // anna's request.
  const connect = vi.spyOn(db, "connect");

  release();
  // Sent later by the same way, so answered later.
  for (let round = 0; round < 3; round++) await auth.fetchSessionProfile();
  expect([session.user?.email, ownerOf(auth.getAuthToken())]).toEqual([ben.email, "ben"]);
  expect(device.storage.get("session_user")).toContain(ben.email);
  expect([connect.mock.calls, session.startupError]).toEqual([[], null]);
});

test("rows that were pushed to one account are not shown to the next", async () => {
  const { instant, session } = await tabOf(anna);
  // These rows are held beside the database, so closing the database would not remove them;
  // leaving has to clear them as well.
  instant.handleBatch([{ op: "insert", table: "threads", id: "t", row: { title: "Private" } }]);
  await session.enter(ben.userId);
  expect(instant.getInsertedRows("threads")).toEqual([]);
});

test("what waits for its upload stays with its account", async () => {
  const { db, session, syncStatus } = await tabOf(anna);
  const write = ({ userId, spaceId }: TestUser, title: string) => {
    const row = { user_id: userId, space_id: spaceId, kind: "url", position: 0, date_added: 0 };
    return db.insert("bookmarks", { id: crypto.randomUUID(), ...row, title });
  };
  const titlesOnceUploaded = async () => {
    await until(async () => syncStatus.connected && !(await db.getAll(queue)).length);
    return (await db.getAll("SELECT title FROM bookmarks WHERE kind = 'url'")).map(
      ({ title }) => title,
    );
  };
  const queue = "SELECT id FROM upload_queue";
  const refusals = vi.fn();
  db.onSyncError(refusals);

  // The upload has its rows, and waits for a token while the account changes.
  const held = hold("/auth/token");
  await write(anna, "anna's");
  const release = await held;
  const isBen = () => session.user?.id === ben.userId;
  // Runs as soon as ben is active, while his database is still being opened. His row must wait for
  // his own file and not end up in anna's.
  onTestFinished(reaction(isBen, (hasCome) => hasCome && write(ben, "ben's")));
  await session.enter(ben.userId);
  // Anna's upload gets its token now, with ben active. It must neither send her row in his name
  // nor take it off her queue.
  release();
  expect(await titlesOnceUploaded()).toEqual(["ben's"]);

  await session.enter(anna.userId);
  expect(await titlesOnceUploaded()).toEqual(["anna's"]);
  expect(refusals).not.toHaveBeenCalled();
  // One upload for each of the two rows: nothing was sent twice, and nothing under the other
  // account.
  expect(requests.filter((path) => path === "/sync")).toHaveLength(2);
});

test("a deleted chat comes back to its own account alone", async () => {
  const { db, session, toast, syncStatus } = await tabOf(anna);
  const offer = vi.spyOn(toast, "undo");
  // The second argument of the latest offer is the action behind its button.
  const undo = () => offer.mock.lastCall?.[1]();
  const titles = async () =>
    (await db.getAll("SELECT title FROM threads")).map(({ title }) => title);
  const id = crypto.randomUUID();
  const row = { user_id: anna.userId, space_id: anna.spaceId, created_at: 1, title: "Plans" };
  await db.insert("threads", { id, ...row });
  await deleteThreads(tabs.at(-1) as AppRuntime, [id]);

  await session.enter(ben.userId);
  undo();
  // Undone under the wrong account, the deletion is not taken back; the offer is made anew
  // instead, which is the second call.
  await until(() => offer.mock.calls.length === 2);
  expect(await titles()).toEqual([]);
  await session.enter(anna.userId);
  await until(() => syncStatus.connected);
  undo();
  await until(async () => (await titles()).includes("Plans"));
});

test("a log-out wipes a database that is still opening, without waiting for the start", async () => {
  await (await tabOf(anna)).session.exit();
  obstacles["/auth/token"] = () => new Promise(() => {});
  // Puts the engine off by one turn of the event loop, so the log-out arrives while the database
  // is still opening.
  const loadSyncEngine = () => new Promise(setImmediate).then(device.loadSyncEngine);
  const { session } = await start(newTab({ loadSyncEngine }));
  await session.enter(anna.userId, { awaitStart: false });
  await session.logOut();
  expect([filesOnDevice(), session.startupError]).toEqual([[], null]);
});

test("a database that never opens keeps nobody in, and opens no next one late", async () => {
  const engine = createSyncEngineTwin({
    folder: device.folder,
    // The wait is what counts, not the value: other names get false at once and open all the same,
    // as ben's does at the end.
    mayOpen: async (name) => name.includes(anna.userId) && new Promise(() => {}),
  });
  const tab = await start(newTab({ loadSyncEngine: async () => engine }));
  await tab.session.enter(anna.userId, { awaitStart: false });
  vi.useFakeTimers({
    toFake: ["setTimeout", "clearTimeout"],
    shouldAdvanceTime: true,
    advanceTimeDelta: 500,
  });
  // Leaving gives the stop a limited time. If that passes, the database counts as not opened, and
  // the steps that need it are left out instead of being waited for.
  await tab.session.logOut();
  await tab.session.enter(ben.userId);
  await until(() => tab.syncStatus.hasSynced);
});

test("a log-out leaves no title of a conversation and no name of a folder in the browser", async () => {
  const { session, storage } = await tabOf(anna);
  const tabs = `tabs:user:${anna.userId}:${anna.spaceId}:work`;
  const folders = `tovane:local:drive-tree:${anna.spaceId}`;
  storage.set(tabs, '{"tabs":[{"title":"Secret plan"}]}');
  storage.set(folders, '{"expandedKeys":["fs:files:Secret plans"]}');
  await session.logOut();
  expect([storage.get(tabs), storage.get(folders)]).toEqual([null, null]);
});

test("a log-out leaves neither token nor unsent message while the service keeps silent", async () => {
  const { accounts, session, storage } = await tabOf(anna);
  const outboxKey = `tovane:local:u:${anna.userId}:outbox`;
  storage.set(
    outboxKey,
    JSON.stringify({ m1: { messageId: "m1", userId: anna.userId, files: [] } }),
  );
  const held = hold("/auth/sign-out");
  const loggedOut = session.logOut();
  const release = await held;
  // The sign-out is still held, so the token goes without an answer from the service, as it must
  // if the window is closed before one comes.
  await until(async () => !(await accounts.readToken(anna.userId)));
  expect(storage.get(outboxKey)).toBeNull();
  // The log-out waits for the service as its last step, so it could not end without this.
  release();
  await loggedOut;
});

test("the gate's log-out wipes an account whose session the service has ended", async () => {
  const { accountGate, session } = await tabOf(ben);
  await session.enter(anna.userId);
  await endAtService(ben);
  await accountGate.logOutAccount(ben.userId);
  expect([filesOnDevice(), accountGate.view]).toEqual([["anna"], "picker"]);
});

test("a log-out ends the account in every tab, and no other; it can sign in again", async () => {
  const [first, second, other] = [await tabOf(anna), await tabOf(anna), await tabOf(ben)];
  await first.session.logOut();
  // Has the other tabs read the accounts again, as they would on hearing of a change. The tab with
  // anna then finds her token gone and leaves; ben's goes on.
  await Promise.all([second, other].map(({ accounts }) => accounts.refresh()));
  await until(() => !second.session.activeSession);
  expect([second.auth.getAuthToken(), other.syncStatus.connected]).toEqual([null, true]);

  const { sessionToken } = await signIn(service.url, "anna");
  await second.accounts.save({ id: anna.userId, email: anna.email }, sessionToken);
  await second.session.enter(anna.userId);
  // The log-out has wiped the local database, so the space is known again only after a sync.
  await until(() => second.syncStatus.hasSynced && second.space.currentSpaceId === anna.spaceId);
});

test("a session that is refused leaves a newer sign-in of its account alone", async () => {
  const { accounts, session } = await tabOf(anna);
  // Stored behind the session's back, as by another window. The session still has the older token,
  // and clears the stored one only if the two are equal.
  await accounts.save({ id: anna.userId, email: anna.email }, "newer");
  await session.signOutInvalidSession();
  expect(await accounts.readToken(anna.userId)).toBe("newer");
});

test("subscriptions of another generation of the service are dropped, once an account", async () => {
  device.storage.set(`tovane:local:last_applied_sync_generation:${anna.userId}`, "older");
  const { db, session } = await start();
  const clear = vi.spyOn(db, "clearPersistedExplicitSubscriptions");
  for (const { userId } of [anna, ben, anna, ben]) await session.enter(userId);
  // Four enters but two clearings: on coming back, an account finds the current generation noted.
  expect(clear).toHaveBeenCalledTimes(2);

  // A window with an empty storage of its own above the device's. The generation is noted on the
  // device, so a new window does not drop the subscriptions again.
  const newWindow = newTab({ storage: memoryStorage(), baseStorage: device.storage });
  const clearAgain = vi.spyOn(newWindow.db, "clearPersistedExplicitSubscriptions");
  await (await start(newWindow)).session.enter(anna.userId);
  expect(clearAgain).not.toHaveBeenCalled();
});

test("takes over profile and picture, but no empty list in place of known spaces", async () => {
  const { accounts, session } = await tabOf(anna);
  await until(() => accounts.findById(anna.userId)?.spaces?.length === 1);
  // An empty list may just mean that the spaces have not arrived, so it must not replace the one
  // that is known.
  await session.syncAuth({ id: anna.userId }, false, []);
  expect(accounts.findById(anna.userId)?.spaces).toHaveLength(1);

  await session.updateAvatarWithStatus(new Blob(["text"], { type: "text/plain" }));
  expect(session.avatarError).toBe("This file is no picture.");
  // The bytes are plain text here too; a picture is told by its declared type, not by its content.
  await session.updateAvatarWithStatus(new Blob(["dots"], { type: "image/png" }));
  expect(await (await fetch(session.avatarBlobUrl ?? "")).text()).toBe("dots");
  expect(session.user).toEqual(JSON.parse(device.storage.get("session_user") ?? ""));
  await session.enter(ben.userId);
  expect(session.avatarBlobUrl).toBeNull();
});

test("asks for a sign-in only where the account gate does not", async () => {
  const { accountGate, accounts, session } = await start();
  const prompt = { title: "Sign in", subtitle: "to go on" };
  // False with no prompt: while accounts are known the gate's cover is up and does the asking.
  expect([session.requireAuth(prompt), session.authModalVisible]).toEqual([false, false]);
  for (const { userId } of [anna, ben]) await accounts.remove(userId);
  await until(() => !accountGate.fullscreenCoverVisible);
  // False again, as nobody is signed in, but the cover is gone and the prompt is now kept for the
  // page to show.
  expect([session.requireAuth(prompt), session.authPrompt]).toEqual([false, prompt]);
});
