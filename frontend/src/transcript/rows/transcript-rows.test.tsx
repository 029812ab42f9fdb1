// @vitest-environment happy-dom
import { observer } from "mobx-react-lite";
import { act, type ReactNode } from "react";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import type { ThreadDisplaySnapshot } from "#shared/runtime/conversation/thread/display/display-snapshot.ts";
import {
  call,
  read,
  said,
  thought,
  turnOf,
} from "#shared/runtime/conversation/thread/display/testing.ts";
import { ThreadDisplay } from "#shared/runtime/conversation/thread/display/thread-display.ts";
import type { ThreadMessage } from "#shared/runtime/conversation/thread/records/messages.ts";
import { ToolCallStore } from "#shared/runtime/conversation/tool-calls/tool-call-store.ts";
import { testRuntime } from "#shared/runtime/testing.ts";
import { PageServicesContext } from "../../components/page-services.ts";
import { ActivityRow, type ActivityRowProps } from "../activity/activity-row.tsx";
import { useToolImage } from "../tools/use-tool-store.ts";
import { TranscriptBlockRow } from "./transcript-block-row.tsx";
import {
  groupTranscriptTurns,
  liveTailStartIndex,
  pickLiveBlock,
  settledBlocks,
} from "./transcript-turns.ts";

/**
 * Sets up a detached page for one test and registers its own cleanup. React listens on the root
 * container, so presses reach it although the page is never added to the document.
 */
function mount() {
  // React expects this flag wherever `act` is used, and warns without it. It is removed only after
  // the unmount, which itself runs in `act`.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const page = document.createElement("div");
  const root = createRoot(page);
  onTestFinished(() => {
    act(() => root.unmount());
    vi.unstubAllGlobals();
  });
  return {
    page,
    draw: (node: ReactNode) => act(() => root.render(node)),
    // Presses the first button only, and does nothing if there is none.
    click: () => act(() => page.querySelector<HTMLElement>("[role=button]")?.click()),
  };
}

/**
 * Fills a display from a snapshot alone, with no thread behind it. `more` is spread last, so its
 * fields replace the defaults whole. The returned `blocks` are those visible at that moment.
 */
function displayOf(messages: ThreadMessage[], more: Partial<ThreadDisplaySnapshot> = {}) {
  const display = new ThreadDisplay();
  const tree = {
    isStreamingTail: false,
    streamingAssistantMessageId: null,
    durationMs: null,
    expandedKeys: ["a1:turn", "a1:run:a1:tool:call-0"],
    expansion: {},
    hasMoreAbove: false,
    emptyAssistantStatus: null,
  };
  display.loadSnapshot({ messages, tree, badges: {}, bodies: {}, ...more });
  return { display, blocks: display.blocks.visibleRenderBlocks };
}

const [streams, rests] = [{ isStreaming: true }, { isStreaming: false }];
const byHand = { autoExpandOnStream: false, autoCollapseOnDone: true };

// Each case holds a name, the lasting props, the steps, and whether the body shows after each
// step. In the second case the row stays shut while streaming, a click opens it, and the end shuts
// it: false, true, false. The third has the same props but never streamed, so there is no end to
// close it.
test.each<[string, Partial<ActivityRowProps>, (Partial<ActivityRowProps> | "click")[], boolean[]]>([
  [
    "opens as it streams, and takes no click meanwhile",
    {},
    [streams, "click", rests, "click"],
    [true, true, true, false],
  ],
  [
    "is opened by hand, and closes at the end",
    byHand,
    [streams, "click", rests],
    [false, true, false],
  ],
  ["that never streamed stays open", byHand, [rests, "click", rests], [false, true, true]],
  [
    "stays open after it was forced",
    {},
    [rests, { forceExpanded: true }, rests],
    [false, true, true],
  ],
  ["leaves the state to its caller", { expanded: false }, [rests, "click"], [false, false]],
])("a row %s", (_name, props, steps, expected) => {
  const { page, draw, click } = mount();
  // All steps act on one mounted row, so its state carries over. The props of a step do not: each
  // draw takes only `props` and its own step, so `forceExpanded` is gone again in the draw that
  // follows it.
  const states = steps.map((step) => {
    if (step === "click") click();
    else
      draw(
        <ActivityRow title="Title" {...props} {...step}>
          Body
        </ActivityRow>,
      );
    return page.textContent.includes("Body");
  });
  expect(states).toEqual(expected);
});

test("a title that streams takes in its subtitle, and drops its dots", () => {
  const { page, draw } = mount();
  // JSX keeps the spaces here, so the subtitle reads " 2 files ". The expected text has two spaces
  // after "Reading" and none at the end.
  draw(<ActivityRow title="Reading…" subtitle={<b> {2} files </b>} isStreaming />);
  expect(page.textContent).toBe("Reading  2 files");
});

test("without a thread, tool calls are drawn from the snapshot, and frames are checked", () => {
  const messages = turnOf(1, [read("a.md"), call("plan"), call("demo"), call("other"), call("")]);
  const badge = {
    isRunning: false,
    isRequiredAction: false,
    displayTitle: "Read",
    displaySubtitle: "a.md",
  };
  // The last two calls have neither badge nor body, so their titles fall back to the tool's name,
  // and to "Tool call" where that name is empty.
  const { display, blocks } = displayOf(messages, {
    badges: { "call-0": badge },
    bodies: {
      "call-0": { body: { kind: "result", command: "cat", text: "Hello" } },
      "call-1": { body: { kind: "plan" }, planItems: [{ label: "Step", checked: true }] },
      "call-2": { body: { kind: "embed", url: "javascript:alert(1)" } },
    },
  });
  const { page, draw } = mount();
  draw(blocks.map((block) => <TranscriptBlockRow key={block.key} {...{ block, display }} />));
  const calls = [...page.querySelectorAll("[data-segment=tool_call]")];
  // The bodies appear only once a row is opened. Their text then follows the title without a gap,
  // as in "Read a.md", "cat", "Hello".
  for (const row of calls) act(() => row.querySelector<HTMLElement>("[role=button]")?.click());
  expect(calls.map((row) => row.textContent)).toEqual([
    "Read a.mdcatHello",
    "planStep",
    "demo",
    "other",
    "Tool call",
  ]);
  // The third call asks for a frame with a `javascript:` address, and opening its row must not
  // create one.
  expect(page.querySelector("iframe")).toBeNull();
  expect(page.querySelector("[data-message-id=q1]")?.textContent).toBe("Question 1");
});

test("where nothing may be loaded, pictures and frames are links", () => {
  const picture = "https://outside.example/a.png";
  const frame = "https://outside.example/app";
  const messages = turnOf(1, [call("see"), call("app"), said(`![Sea](${picture})`)]);
  const { display, blocks } = displayOf(messages, {
    bodies: {
      "call-0": { body: { kind: "media" }, imageUrl: picture },
      "call-1": { body: { kind: "embed", url: frame } },
    },
  });
  const { page, draw } = mount();
  // `as const` keeps "none" as a literal type rather than a plain string.
  const services = { ...testRuntime(), embeds: "none" } as const;
  draw(
    <PageServicesContext value={services}>
      {blocks.map((block) => (
        <TranscriptBlockRow key={block.key} {...{ block, display }} />
      ))}
    </PageServicesContext>,
  );
  const calls = page.querySelectorAll("[data-segment=tool_call] [role=button]");
  for (const row of calls) act(() => (row as HTMLElement).click());
  const links = [...page.querySelectorAll("a")].map(({ href }) => href);
  // The links follow the order of the page: the tool's picture, its frame, then the picture in the
  // prose, which repeats the first address.
  expect(links).toEqual([picture, frame, picture]);
  expect(page.querySelector("img, iframe")).toBeNull();
});

// Each letter is one message, q a question and a an answer. An answer takes the question right
// before it into the tail, so "aqa" gives 1. Questions in a row at the end stay together, so
// "qaqq" gives 2, while an answer that follows an answer stands alone, as in "qaa".
test.each([
  ["", 0],
  ["a", 0],
  ["qq", 0],
  ["qa", 0],
  ["aqa", 1],
  ["qaqq", 2],
  ["qaa", 2],
])("the live tail of %j begins at %i", (speakers, index) => {
  // `turnOf` gives a question and its answer, and the letter picks one of them. An answer has two
  // texts but must still form a single turn, which the comparison with the number of letters
  // checks.
  const messages = [...speakers].map(
    (speaker, at) => turnOf(at, [said("One"), said("Two")])[speaker === "q" ? 0 : 1],
  );
  const turns = groupTranscriptTurns(displayOf(messages).blocks);
  expect([turns.length, liveTailStartIndex(turns)]).toEqual([speakers.length, index]);
});

test("the live row is the last that shows something, and a header never stands alone", () => {
  // Only the answer is kept: a read, an empty thought and a blank text. The blank text is passed
  // over, so the live block is segment 1, the empty thought.
  const { display, blocks } = displayOf(turnOf(1, [read("a.md"), thought(""), said(" ")]).slice(1));
  const live = pickLiveBlock(display, blocks, true);
  expect(live?.segmentIndex).toBe(1);
  expect(pickLiveBlock(display, blocks, false)).toBeNull();
  expect(settledBlocks(display, blocks, live)).toEqual(blocks.slice(0, 3));
  // With the block at index 2 taken out and no live block, nothing is left to settle, so the
  // headers go too.
  expect(settledBlocks(display, blocks.toSpliced(2, 1), null)).toEqual([]);
});

test("a picture is fetched once the call that makes it has ended", () => {
  const making = call("ai", { containerId: "main", target_path: "cat.png" }, { status: "running" });
  const store = new ToolCallStore(making, { runtime: testRuntime() });
  // The stub keeps the call from doing any work; only the number of calls matters.
  const fetchPicture = vi.spyOn(store, "ensureImageUrls").mockReturnValue();
  // An observer, so that the later change of status in the store reaches the hook without another
  // `draw`.
  const Row = observer(() => {
    useToolImage(store);
    return null;
  });
  mount().draw(<Row />);
  expect(fetchPicture).not.toHaveBeenCalled();
  // Copying `making` leaves the status as the only difference, so that change alone must set off
  // the single fetch.
  act(() => store.updateSegment({ ...making, status: "success" }));
  expect(fetchPicture).toHaveBeenCalledOnce();
});
