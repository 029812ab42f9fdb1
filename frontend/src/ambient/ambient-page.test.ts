// @vitest-environment happy-dom
import { expect, onTestFinished, test, vi } from "vitest";
import { numbered, said, turnOf } from "#shared/runtime/conversation/thread/display/testing.ts";
import type { AmbientAction, AmbientMode, AmbientSnapshot } from "#shared/types/ambient.ts";
import type { AmbientHotkey, AmbientPageBridge } from "#shared/types/ambient-page.ts";
import { AmbientPage } from "./ambient-page.ts";
import { earconForTransition } from "./earcons.ts";

function openPage() {
  // The clock is faked before the page can start its fallback timer, so a test decides when the
  // ten seconds have passed.
  vi.useFakeTimers();
  const sent: AmbientAction["type"][] = [];
  // The page hands its listeners to the bridge, and they are caught here: calling show plays a
  // snapshot from the client, calling press plays the hotkey.
  let show = (_: AmbientSnapshot) => {};
  let press = (_: AmbientHotkey) => {};
  const bridge: AmbientPageBridge = {
    onSnapshot(listener) {
      show = listener;
      return () => {};
    },
    onHotkey(listener) {
      press = listener;
      return () => {};
    },
    onLive: () => () => {},
    action: ({ type }) => void sent.push(type),
    setInteractive() {},
    setPieces() {},
  };
  const page = new AmbientPage(bridge);
  page.followHotkeys();
  onTestFinished(() => {
    page.close();
    vi.useRealTimers();
  });
  const rest = structuredClone(page.state);
  // Builds on the resting state and clones it, so no object is shared with page.state and what is
  // equal has to be found by value. The composer follows the mode unless more says otherwise.
  const answer = (mode: AmbientMode, more: Partial<AmbientSnapshot> = {}) =>
    show(structuredClone({ ...rest, mode, showComposer: mode === "text", ...more }));
  return { page, sent, answer, press: () => press("toggleText") };
}

test("the text box is there at once, whatever was on its way, and goes when the client has none", () => {
  const { page, sent, answer, press } = openPage();
  press();
  expect(sent).toEqual(["enterText"]);
  // The page has just left "idle" for "text", so a snapshot that still says "idle" counts as sent
  // earlier: it is kept as the newest but not shown.
  answer("idle", { threadTitle: "older" });
  expect(page.state).toMatchObject({ mode: "text", showColumn: true, showComposer: true });
  // Its mode differs from the one left, so it is shown and ends the wait; after that "work" is
  // shown as it comes.
  answer("text", { threadTitle: "new" });
  answer("work");
  expect(page.state).toMatchObject({ mode: "work", threadTitle: "" });

  press();
  expect(sent).toEqual(["enterText", "dismiss"]);
  expect(page.state.mode).toBe("idle");
  // Dismissing left "work", so this one is held back like the "idle" above.
  answer("work");
  expect(page.state.mode).toBe("idle");
  // With no other mode in ten seconds the timer shows the newest snapshot, even though it has the
  // mode that was left.
  vi.advanceTimersByTime(10_000);
  expect(page.state.mode).toBe("work");
});

test("the text box has the cursor when the user has asked for it, but not after an answer", () => {
  const { page, answer } = openPage();
  const focus = vi.fn();
  // Plays the mounting of the field. Emptying the record of calls makes the next result count from
  // here.
  const showField = () => {
    page.setField({ focus } as unknown as HTMLElement);
    return focus.mock.calls.splice(0).length > 0;
  };
  answer("text");
  expect(showField()).toBe(true);
  // A state without a composer ends the typing, so the text box that comes next gets no cursor.
  answer("work");
  answer("text");
  expect(showField()).toBe(false);
  page.enterText("newThread");
  expect(showField()).toBe(true);
});

test("an equal snapshot changes nothing, and a new word only its own segment", () => {
  const { page, answer } = openPage();
  const showing = (words: string) => {
    const segments = numbered([said("First"), said(words)]);
    const messages = [...turnOf(1, segments), ...turnOf(2, [])];
    const tree = {
      ...{ isStreamingTail: false, streamingAssistantMessageId: null, durationMs: null },
      ...{ expandedKeys: [], expansion: {}, hasMoreAbove: false, emptyAssistantStatus: null },
    };
    answer("text", { display: { messages, tree, badges: {}, bodies: {} } });
    return page.state;
  };
  // The same words give the very same state object, so observers of the state have nothing to
  // redraw. Other words give a new state, while the view of the untouched first segment stays the
  // same object.
  const before = showing("One");
  const [first, second] = [0, 1].map((index) => page.display.segmentViewFor("a1", index));
  expect(showing("One")).toBe(before);
  expect(showing("One two")).not.toBe(before);
  expect(page.display.segmentViewFor("a1", 0)).toBe(first);
  expect(page.display.segmentViewFor("a1", 1)).not.toBe(second);
});

// The tone follows the change of recording: off to on is a start, on to off an end, except that
// going to "idle" is silent. A change of mode alone makes no sound.
test.each<[AmbientMode, AmbientMode, boolean, boolean, "start" | "end" | null]>([
  ["idle", "listen", false, false, null],
  ["listen", "listen", false, true, "start"],
  ["listen", "listen", true, false, "end"],
  ["listen", "text", true, false, "end"],
  ["listen", "idle", true, false, null],
  ["listen", "work", false, false, null],
])("from %s to %s, recording %s and then %s, it sounds %s", (from, to, was, is, tone) => {
  const before = { mode: from, recording: was };
  expect(earconForTransition(before, { mode: to, recording: is })).toBe(tone);
});
