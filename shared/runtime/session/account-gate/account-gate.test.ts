// @vitest-environment happy-dom

import { observable, runInAction } from "mobx";
import { afterEach, describe, expect, test, vi } from "vitest";
import type { AccountSummary, SpaceSummary } from "../../../types/accounts.ts";
import type { MenuEntry } from "../../../types/menu.ts";
import { noLosses } from "../../../types/shell-dialogs.ts";
import { ComposerInput } from "../../conversation/composer/composer-input.ts";
import { catchFirstWords, findFirstWords } from "../../ground/page/first-words.ts";
import { tellOfUnstoredWork } from "../../ground/page/unstored-work.ts";
import { type FakeStores, testRuntime } from "../../testing.ts";
import { accountSwitchMenuEntries } from "./account-menu-entries.ts";

/**
 * The name is the id in capitals, so a test can tell which of the two was shown: "home" must come
 * out as "HOME" where a name is known.
 */
function space(id: string): SpaceSummary {
  return { id, identifier: id, name: id.toUpperCase(), createdAt: 1, updatedAt: 1 };
}

/**
 * Without `spaces` the account stands for one whose spaces are not known yet, as "cleo" does in
 * the menu test.
 */
function account(id: string, spaces?: SpaceSummary[]): AccountSummary {
  return { id, email: `${id}@test.example`, addedAt: 1, isLoggedIn: true, spaces };
}

const anna = account("anna", [space("home"), space("work")]);
const ben = account("ben", [space("club")]);

/** A gate before a session that accepts everybody, unless the test says otherwise. */
function setUp({ accounts = [anna, ben], activeId = "", stores = {} as FakeStores } = {}) {
  // Both getters read this one box, so the user and the session change in the same action when
  // `enter` sets it, and computed values built on them follow.
  const active = observable.box(activeId);
  const session = {
    isLoading: false,
    authModalVisible: false,
    get user() {
      return active.get() ? { id: active.get(), email: `${active.get()}@test.example` } : null;
    },
    get activeSession() {
      return active.get() ? { type: "user" as const, userId: active.get(), email: "" } : null;
    },
    enter: vi.fn(async (userId: string): Promise<"ok" | "logged-out"> => {
      // The wait moves the change of user to a later microtask. A test that has not awaited the
      // call yet can so look at the gate while the old session still stands.
      await null;
      runInAction(() => active.set(userId));
      return "ok";
    }),
    enterComputer: vi.fn(async (): Promise<"ok" | "no-computer"> => "ok"),
    loggedOut: [] as string[],
    // Notes whoever is in use at the moment of the call, not whom the caller meant, which is how
    // the log-out test finds out whose session really ended.
    logOut: async () => void session.loggedOut.push(active.get()),
    dismissAuthModal() {},
  };
  // The stores of a test are spread last, so they win over the session and accounts made here.
  const runtime = testRuntime({
    session,
    accounts: { accounts, findById: (id) => accounts.find((each) => each.id === id) as never },
    ...stores,
  });
  return { gate: runtime.accountGate, session, runtime };
}

afterEach(() => vi.useRealTimers());

// The last column is the face that shows without anybody asking: the sign-in form, the picker, or
// null where the gate stays out of the way.
test.each([
  ["nothing, in a browser", { hasSignedOutShell: false }, "login"],
  ["nothing, on the desktop", {}, null],
  ["an account", { accounts: [anna] }, "picker"],
  ["a machine token", { computer: { hasMachineToken: true } }, "picker"],
  ["a computer that was signed out", { computer: { hasSignedOutLinkedComputer: true } }, "picker"],
  ["a session", { accounts: [anna], activeId: "anna" }, null],
  ["a session that loads", { accounts: [anna], session: { isLoading: true } }, null],
  ["the sign-in dialog", { accounts: [anna], session: { authModalVisible: true } }, null],
])("shows what fits %s", (_, given, face) => {
  // `accounts` must be emptied here, since `setUp` would otherwise fill in anna and ben and no row
  // could stand for a device that knows nobody.
  const facts = { accounts: [], activeId: "", computer: {}, session: {}, ...given };
  const { gate, session, runtime } = setUp({ ...facts, stores: { computer: facts.computer } });
  Object.assign(session, facts.session);
  // Only the presence of the key counts, not its value: the first row names it and gets false,
  // every other row gets true.
  Object.assign(runtime, { hasSignedOutShell: !("hasSignedOutShell" in given) });

  // `showLogin` tells which face it would be, not whether there is one, so it counts only while
  // the picker is visible.
  const shown = gate.showLogin ? "login" : "picker";
  expect(gate.fullscreenPickerVisible ? shown : null).toBe(face);
  // Asking for the gate opens it in every row, even over a session that stands or is still
  // loading.
  gate.show();
  expect(gate.fullscreenPickerVisible).toBe(true);
});

test("a choice that comes late covers nobody's work, and is there when the gate is asked for", () => {
  // It has to be observable, or the gate could not notice a token that arrives after `init`.
  const computer = observable({ hasMachineToken: false });
  const { gate } = setUp({ accounts: [], stores: { computer } });
  gate.init();
  runInAction(() => {
    computer.hasMachineToken = true;
  });
  // In the table above, a token that is there from the start brings up the picker unasked. One
  // that arrives later must wait for `show`, because the user may be in the middle of something.
  expect(gate.fullscreenCoverVisible).toBe(false);
  gate.show();
  expect([gate.fullscreenPickerVisible, gate.showLogin]).toEqual([true, false]);
  gate.close();
});

test("forgets the form on the way back from it, but not on the way back from the device", () => {
  const { gate, runtime } = setUp();
  gate.startLogin("ben");
  gate.showDevice();
  // The first step back leaves only the device view, so the user id and the filled-in address
  // stay. The second has no device view to leave and drops both.
  gate.back();
  expect([gate.view, gate.loginForUserId, runtime.authFlow.email]).toEqual([
    "picker",
    "ben",
    ben.email,
  ]);
  gate.back();
  expect([gate.loginForUserId, runtime.authFlow.email]).toEqual([null, ""]);
});

test("holds the cover for a frame after the picker, and through a picker that comes back", () => {
  vi.useFakeTimers();
  const { gate } = setUp({ activeId: "anna" });
  gate.init();
  gate.show();
  gate.hide();
  // The cover outlives `hide` by 16 ms. This `show` comes at 15 ms, just before the first cover
  // would have ended.
  vi.advanceTimersByTime(15);
  gate.show();
  // Long enough for a timer left over from the first `hide` to run out. The second `hide` at 115
  // ms must start a full frame of its own: covered at 130 ms, gone at 131 ms.
  vi.advanceTimersByTime(100);
  gate.hide();
  vi.advanceTimersByTime(15);
  expect(gate.fullscreenCoverVisible).toBe(true);
  vi.advanceTimersByTime(1);
  expect(gate.fullscreenCoverVisible).toBe(false);
  gate.close();
});

test("no page with typed text ends before the user has agreed", async () => {
  const { gate, runtime, session } = setUp({ activeId: "anna" });
  const losses = { ...noLosses, typedPages: ["Guest book"] };
  vi.spyOn(runtime, "listLosses").mockResolvedValue(losses);
  const confirm = vi.spyOn(runtime, "confirm").mockResolvedValue(false);
  const enterComputer = vi.spyOn(session, "enterComputer");
  // Tries three ways out of anna's session in turn. The two counts add up over both rounds, as the
  // mocks are not cleared in between.
  const change = async () => {
    await gate.complete("ben");
    await gate.spaceMenu.select("ben:club");
    await gate.enterComputerMode();
    return [session.enter.mock.calls.length, enterComputer.mock.calls.length];
  };
  expect([await change(), gate.fullscreenCoverVisible]).toEqual([[0, 0], false]);
  // The 5 is made up of three refused questions in the first round and two in the second, for
  // entering ben and for the computer. By the time "ben:club" is chosen again, `complete` has put
  // ben in use, so that choice asks nothing and `enter` ran just once.
  confirm.mockResolvedValue(true);
  // Another space of the same account ends none.
  expect([await change(), confirm.mock.calls.length]).toEqual([[1, 1], 5]);

  // But it does end the edit of a secret.
  const stopTelling = tellOfUnstoredWork(
    runtime,
    () => true,
    () => "Vault",
  );
  // Clearing the calls lets the assertion below count the questions of the next two calls alone.
  confirm.mockClear().mockResolvedValue(false);
  // Ben is in use by now, so both calls stay within his account, one with a space and one without.
  // Together they may raise exactly one question, and it must mention the vault.
  for (const spaceId of ["home", undefined]) await gate.complete("ben", spaceId);
  stopTelling();
  const description = expect.stringContaining("Vault");
  expect(confirm.mock.calls).toEqual([[expect.objectContaining({ description })]]);
});

describe("handing the window over", () => {
  test("takes the card away at once, and the cover when the session stands", async () => {
    const { gate, session } = setUp();
    gate.startLogin("ben");
    // Not awaited yet, so the next assertion sees the moment in between: the card is gone, while
    // the cover hides a page that still belongs to no session.
    const handoff = gate.complete("ben", "club");
    expect([gate.fullscreenCardVisible, gate.fullscreenCoverVisible]).toEqual([false, true]);
    await handoff;
    expect(session.enter).toHaveBeenCalledWith("ben", { spaceId: "club" });
    // The form is put back to its start, or the next opening would show ben's sign-in again.
    expect(gate).toMatchObject({ view: "picker", loginForUserId: null });
    expect(gate.fullscreenCoverVisible).toBe(false);
  });

  test("asks for a sign-in with the address filled in, also straight after one", async () => {
    const { gate, session, runtime } = setUp();
    // Even a token handed out a moment ago can be refused. The gate then has to open the form for
    // that user instead of leaving the window without a session or a way to get one.
    session.enter.mockResolvedValue("logged-out");
    const result = { user: ben, spaces: [], sessionToken: "refused" };
    vi.spyOn(runtime.authFlow, "signInWithApple").mockResolvedValue(result);
    await gate.finishAppleLogin();
    expect(gate).toMatchObject({ open: true, view: "login", loginForUserId: "ben" });
    expect(runtime.authFlow.email).toBe(ben.email);
  });

  // The one who signs in is anna in both rows; the row sets who was in use before. If that was
  // anna too, the box on screen takes her words. If it was ben, the box is his, and her words must
  // stay out of it.
  test.each([
    ["a message box that is there already gets", "anna", "Hello"],
    ["the last user's message box gets nothing of", "ben", ""],
  ])("%s what was typed after the code", async (_, activeId, text) => {
    const { gate, runtime } = setUp({ activeId });
    const input = new ComposerInput();
    vi.spyOn(runtime.panes.chat, "shownInput", "get").mockReturnValue(input);
    vi.spyOn(runtime.authFlow, "signInWithApple").mockImplementation(async () => {
      // Typed while the sign-in still runs, so the words are waiting before the gate starts to
      // hand over.
      catchFirstWords("Hello");
      return { user: anna, spaces: [], sessionToken: "token" };
    });
    await gate.finishAppleLogin();
    expect(input.submitText).toBe(text);
    // Words that no box took would still be on the page for the next test to find.
    findFirstWords()?.remove();
  });

  test("tells of a failure, and then makes no space for whoever is signed in", async () => {
    const { gate, session, runtime } = setUp({ activeId: "anna" });
    const force = vi.spyOn(runtime.wallpaperGate, "setForceCreateSpaceScreen");
    // Only the first call fails. The second falls back to the mock's own `enter`, so the same
    // request succeeds when repeated.
    session.enter.mockRejectedValueOnce(new Error("The disk is full"));
    await gate.startCreateSpace("ben");
    expect(gate.fullscreenCardVisible).toBe(true);
    expect(gate.handoffError).toBe("Could not open this space. Try again.");
    expect(force).not.toHaveBeenCalled();

    await gate.startCreateSpace("ben");
    expect(gate.handoffError).toBeNull();
    expect(force).toHaveBeenCalledWith(true);
  });

  // A plain "no-computer" and a thrown error must end alike: the gate is open again with a
  // message, and no longer busy, so that the user can try once more.
  test.each([
    [async () => "ok", null],
    [async () => "no-computer", "Could not open this computer. Try again."],
    [() => Promise.reject(new Error("No daemon")), "Could not open this computer. Try again."],
  ])("to the computer (%#)", async (enter, handoffError) => {
    const { gate } = setUp();
    // Starting from the sign-in form makes the "picker" expected below mean something: the handoff
    // has to leave the form, whether it succeeds or not.
    gate.startLogin("ben");
    await gate.completeComputerHandoff(enter);
    const open = handoffError !== null;
    expect(gate).toMatchObject({ view: "picker", completing: false, open, handoffError });
  });
});

test("logs out the account that was named, never the one in use in its place", async () => {
  const { gate, session } = setUp({ activeId: "anna" });
  // The first attempt cannot enter ben, so anna is still in use and a log-out now would hit her.
  // The second enters ben and logs him out, hence a single "ben" from two calls.
  session.enter.mockResolvedValueOnce("logged-out");
  await gate.logOutAccount("ben");
  await gate.logOutAccount("ben");
  expect(session.loggedOut).toEqual(["ben"]);
});

test("names the space of what runs on the device, as far as the database knows it", async () => {
  // Each row has its own outcome: "home" is a known space and gives its name, "unlisted" is
  // unknown and gives the bare id, and null gives no label.
  const rows: Record<string, string | null> = { t1: "home", d1: "unlisted", b1: null };
  const getAll = async (_sql: string, [id]: unknown[] = []) => {
    // The first look-up fails on purpose, to show that the ones after it still get their labels.
    if (id === "t0") throw new Error("The database is closed");
    return [{ space_id: rows[String(id)] }];
  };
  const { gate } = setUp({
    stores: {
      db: { getAll: getAll as never },
      space: { spaces: [space("home")] as never },
      currentDeviceState: {
        terminals: [{ id: "t0" }, { id: "t1" }],
        desktops: [{ sessionId: "d1", canClose: true }],
        liveBrowserTabs: [{ browserTabId: "b1" }],
      },
    },
  });
  gate.showDevice();
  // `showDevice` is not awaited and the labels arrive later, so the test polls. Neither t0 nor b1
  // may appear in the result.
  await expect
    .poll(() => Object.fromEntries(gate.deviceSpaceLabels))
    .toEqual({ t1: "HOME", d1: "unlisted" });
});

describe("the account menu", () => {
  // Flattens a menu into text that is easy to compare. A submenu becomes an object with one key, a
  // tick and "(off)" mark its state, and dividers and the identity entry drop out.
  const outline = (entries: readonly MenuEntry[]): unknown[] =>
    entries.flatMap((entry) => {
      if (entry.type !== "item" && entry.type !== "submenu") return [];
      const text = `${entry.checked ? "✓ " : ""}${entry.label}${entry.disabled ? " (off)" : ""}`;
      return [entry.type === "submenu" ? { [text]: outline(entry.items) } : text];
    });

  // `spacesReady` is false in both rows, so it is not what decides. One live space is enough to
  // push out anna's two remembered ones; with none, the remembered ones are listed.
  test.each([
    [{ spaces: [space("home")], spacesReady: false }, ["✓ HOME"]],
    [{ spaces: [], spacesReady: false }, ["✓ HOME", "WORK"]],
  ])("lists the live spaces of the account in use once there are any (%#)", (live, listed) => {
    // Ben has a space with the same id as the current one. It must stay without a tick, because
    // the account has to match as well.
    const { gate } = setUp({
      accounts: [anna, account("ben", [space("home")]), account("cleo")],
      activeId: "anna",
      stores: { space: { ...live, currentSpaceId: "home" } as never },
    });
    expect(outline(gate.spaceMenu.menuItems)[0]).toEqual({
      "Switch account": [
        { "✓ anna@test.example": listed },
        { "ben@test.example": ["HOME"] },
        { "cleo@test.example (off)": ["No spaces yet (off)"] },
        "Manage accounts",
      ],
    });
  });

  test.each([
    ["web", false, "Download the app"],
    ["desktop", false, "Check for updates"],
    ["desktop", true, "Relaunch to update"],
    ["mobile", true, "Report issue"],
  ] as const)("ends on the %s, update %s, with %s", (platform, updateDownloaded, last) => {
    // No groups are needed, as only the last entry counts. On mobile that is a common entry, even
    // with an update downloaded.
    expect(outline(accountSwitchMenuEntries([], platform, updateDownloaded)).at(-1)).toBe(last);
  });

  test("changes the space, enters another account, or tells why not", async () => {
    const [setCurrentSpace, error] = [vi.fn(), vi.fn()];
    const stores = { space: { spaces: [], setCurrentSpace }, toast: { error } };
    const { gate, session } = setUp({ activeId: "anna", stores });

    await gate.spaceMenu.select("anna:work");
    expect(setCurrentSpace).toHaveBeenCalledWith("work");
    expect(session.enter).not.toHaveBeenCalled();

    // The failed call leaves anna in use, so choosing "ben:club" again below is still a change of
    // account and reaches `enter` a second time.
    session.enter.mockRejectedValueOnce(new Error("The disk is full"));
    await gate.spaceMenu.select("ben:club");
    expect(session.enter).toHaveBeenCalledWith("ben", { spaceId: "club" });
    expect(error).toHaveBeenCalledWith("Couldn't switch spaces");

    session.enter.mockResolvedValueOnce("logged-out");
    await gate.spaceMenu.select("ben:club");
    expect(gate).toMatchObject({ open: true, loginForUserId: "ben" });

    // An unknown id is a mistake of the caller and rejects, where a failed switch only shows a
    // message.
    await expect(gate.spaceMenu.select("vault")).rejects.toThrow("Unknown account space menu item");
  });
});
