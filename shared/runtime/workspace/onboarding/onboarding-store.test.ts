/*
 * Tests the onboarding store and `FirstSteps` together: both are real, while the server, database,
 * agents and preferences are fakes. `start` builds the runtime with a stored step and starts the
 * store's reactions. The fake preferences write into the same observable row that the store reads,
 * so a step that moves on shows in the store at once. The tests press through `FirstSteps`, then
 * look at the row, the store and the recorded calls.
 */
import { observable, runInAction } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import type { SqlRow } from "../../../sync/engine.ts";
import { type FakeStores, testRuntime } from "../../testing.ts";
import { FirstSteps } from "./first-steps.ts";

const assistant = { id: "a", kind: "space_assistant", name: "Tovane" };

/**
 * `more` replaces whole entries and does not merge them: a test that passes `shell` gives all of
 * it.
 */
function start(step: string | null, more: object = {}) {
  const row = observable({ onboarding_step: step });
  // Makes a new response for each call, because a body can be read only once. The URL is what a
  // chat app's setup reads; the other routes need just the good status.
  const post = vi.fn(async (_route: string, _request: object) =>
    Response.json({ url: "https://app.example/" }),
  );
  const accounts: SqlRow[] = [];
  const agents = {
    spaceAssistant: assistant as object | null,
    grantApps: vi.fn(),
    message: vi.fn(),
  };
  const runtime = testRuntime({
    agents,
    api: { rpc: { post } },
    db: {
      // Hands over the rows once, when the model of the chat apps is built. Rows pushed into
      // `accounts` after that would not be noticed.
      watchRows: (_sql: string, _params: [], take: (rows: SqlRow[]) => void) => take(accounts),
    },
    shell: { showCreateSpacePage: false },
    space: { currentSpaceId: "s" },
    userPreferences: {
      row,
      setOnboardingStep: async (next: string | null) =>
        runInAction(() => (row.onboarding_step = next)),
    },
    ...more,
  } as unknown as FakeStores);
  const { analytics, onboarding, utils } = runtime;
  const capture = vi.spyOn(analytics, "capture");
  const captureException = vi.spyOn(analytics, "captureException");
  const openUrl = vi.spyOn(utils, "openUrl");
  // Comes after the spies, since `init` reports the first step right away.
  onboarding.init();
  onTestFinished(() => {
    onboarding.close();
    vi.restoreAllMocks();
  });
  const steps = new FirstSteps(runtime);
  return {
    runtime,
    onboarding,
    steps,
    row,
    post,
    accounts,
    agents,
    capture,
    captureException,
    openUrl,
  };
}

/**
 * Meets both conditions of a first run: the page for creating a space shows, and the user is in
 * none.
 */
const firstRun = (submitCreateSpace: () => Promise<string | null>) => ({
  shell: { showCreateSpacePage: true, setCreateSpaceName() {}, submitCreateSpace },
  space: { currentSpaceId: null, membershipState: "empty" },
});

test("a space that is not created takes its step back; a second press meanwhile does nothing", async () => {
  const submit = vi.fn(async () => {
    // Checked while the space is being made, which proves that the step was written before.
    expect(row.onboarding_step).toBe("connect");
    return null;
  });
  const { onboarding, steps, row, post, captureException } = start(null, firstRun(submit));
  // Makes the signup source fail as well. That must reach analytics but not `error`, which stays
  // null below.
  post.mockResolvedValue(new Response(null, { status: 500 }));
  // The first call sets its flag before it waits for anything, so the second, made in the same
  // tick, returns at once.
  await Promise.all([steps.pickHeardFrom("ai"), steps.pickHeardFrom("other")]);
  expect(submit).toHaveBeenCalledOnce();
  expect(onboarding).toMatchObject({
    currentStep: "heard_from",
    creatingSpace: false,
    error: null,
  });
  expect(row.onboarding_step).toBeNull();
  // The step does not wait for this request, so its failure may come later than the end of the
  // step.
  await vi.waitFor(() => expect(captureException).toHaveBeenCalledOnce());
  expect(captureException.mock.calls[0]?.[1]).toEqual({ where: "onboarding.signup-source" });
});

test("the steps go on when the space may be there, as after a reload while it is made", async () => {
  const fakes = firstRun(async () => null);
  // The result is null as in the test before; this flag alone decides that the step is kept.
  Object.assign(fakes.shell, { isCreateSpaceUnanswered: true });
  const { steps, row } = start(null, fakes);
  await steps.pickHeardFrom("ai");
  expect(row.onboarding_step).toBe("connect");
});

const touch = { landingUrl: "https://a.example/", referrer: null, utm: { source: "x" }, at: 1 };

// Each row has the answer, the stored first touch and the bodies sent. A number inside `utm`
// spoils the whole touch, so only the answer goes out. With no answer and a bad `at`, nothing is
// sent.
test.each([
  [null, touch, [{ firstTouch: touch }]],
  ["friend", { ...touch, utm: { source: 1 } }, [{ heardFrom: "friend" }]],
  [null, { ...touch, at: "now" }, []],
] as const)("the source %s with %j", async (choice, stored, sent) => {
  const { runtime, steps, post } = start(null);
  runtime.baseStorage.set(`tovane:${runtime.env}:first-touch`, JSON.stringify(stored));
  await steps.saveSignupSource(choice);
  expect(post.mock.calls).toEqual(sent.map((json) => ["/account/signup-source", { json }]));
});

test.each([
  [9, "", "iiiiiiiii"],
  [2, " ", "iirrrr"],
  [2, "mail", "vvvvvv"],
])("%i installed tools and the search %j offer %s", (installed, searchQuery, offered) => {
  // The id is one repeated letter, so the joined string shows the source, the number and the order
  // of the items.
  const items = (id: string, length: number) => Array.from({ length }, () => ({ id }));
  const connectors = {
    installedItems: items("i", installed),
    recommendedItems: items("r", 8),
    visibleItems: items("v", 20),
  };
  const connections = { searchQuery, connectors };
  const { steps } = start("connect", { connections });
  expect(steps.connectItems.map(({ id }) => id).join("")).toBe(offered);
});

test("skipping still grants what is connected; without an assistant the step stays and says why", async () => {
  const installations = ["installed", "failed"].map((state) => ({ id: state, state }));
  // Gives four installations in two rows, of which only the "installed" one of the "system" row
  // may be granted.
  const rows = ["system", "git"].map((type) => ({
    installed: true,
    source: { type },
    installations,
  }));
  const connections = { connectors: { installedItems: [{}] }, setSearchQuery() {} };
  const { onboarding, steps, agents, capture } = start("connect", {
    apps: { catalog: { rows } },
    connections,
  });
  // There is an id to grant, so the missing assistant is noticed before the next step is written.
  agents.spaceAssistant = null;
  await steps.finishConnect(true);
  expect(onboarding).toMatchObject({ spaceStep: "connect", finishing: false });
  expect(onboarding.error).toBe("The space has no Tovane agent yet");

  agents.spaceAssistant = assistant;
  await steps.finishConnect(true);
  expect(agents.grantApps.mock.calls).toEqual([["a", ["installed"]]]);
  expect(onboarding).toMatchObject({ spaceStep: "channel", error: null });
  // Only the last two count, as the failed attempt has left events of its own. `toolCount` is 0
  // although one tool is installed.
  expect(capture.mock.calls.slice(-2)).toEqual([
    ["onboarding_step_completed", { step: "connect", skipped: true, toolCount: 0 }],
    ["onboarding_step_viewed", { step: "channel" }],
  ]);
});

test("after a failed setup the step stays, and an app that is linked already ends it", async () => {
  const { onboarding, steps, accounts, agents, post, openUrl } = start("channel");
  // Still in time: the model is loaded by an import, which cannot finish before this test first
  // waits.
  accounts.push({ provider: "slack", open_url: "https://chat.example/" });
  await vi.waitFor(() => expect(steps.channelButtons).toHaveLength(3));
  expect(steps.channelButtons.map(({ label }) => label)).toEqual([
    "Add to WhatsApp",
    "Add to Telegram",
    "Message on Slack",
  ]);
  post.mockResolvedValueOnce(Response.json({ error: "Not now" }, { status: 503 }));
  await steps.pickChannel("telegram");
  expect([onboarding.spaceStep, onboarding.channels?.error]).toEqual(["channel", "Not now"]);

  // Stands for a blocked window. The setup URL is kept, and the button's label changes to ask for
  // another press.
  openUrl.mockReturnValueOnce(false);
  await steps.pickChannel("telegram");
  expect(onboarding.spaceStep).toBe("channel");
  expect(steps.channelButtons[1]?.label).toBe("Open Telegram");

  // Slack has a row with a URL, so no setup is requested. The press also clears the error that
  // Telegram left, which would otherwise hold the step.
  await steps.pickChannel("slack");
  expect(openUrl.mock.lastCall).toEqual(["https://chat.example/"]);
  expect(post.mock.lastCall).toEqual([
    "/automations/work-scan",
    { json: { spaceId: "s", runNow: false } },
  ]);
  expect([onboarding.spaceStep, onboarding.channels]).toEqual([null, null]);
  expect(agents.message).toHaveBeenCalledWith("a");
});
