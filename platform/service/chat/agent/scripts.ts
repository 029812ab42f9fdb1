/*
 * Turns the text of a user message into the whole list of steps that a reply plays. `scriptFor`
 * looks for tags, takes the script of the first known one from `mockScripts` and hands it the
 * tag's numbers; without one it builds the ordinary reply. One `ScriptWriter` serves the whole
 * script, so its running numbers depend on the order in which steps are made. Steps are built in
 * memory before the first is played, which is why counts from a tag go through `within`.
 */
import { deterministicUuid } from "#shared/sync/deterministic-uuid.ts";
import type { UserMessage } from "../rows/message-rows.ts";
import { sampleDocuments } from "./documents.ts";
import { mockTagsOf, withoutMockTags } from "./mock-tags.ts";
import { ScriptWriter, WORD_MS, writeFile } from "./script-writer.ts";
import { showcase } from "./showcase.ts";
import type { Script, ToolStep } from "./steps.ts";

type Prompt = Pick<UserMessage, "id" | "text" | "files">;
type MockScript = (writer: ScriptWriter, numbers: number[], prompt: Prompt) => Script;

/** A slip of the finger must not fill the memory of the service. */
const maxSteps = 10_000;
/**
 * Holds for the product of both numbers in `rate`, not for each of them.
 */
const maxWords = 200_000;
const maxHistoryTurns = 50_000;
const maxPauseMs = 3_600_000;

const toolMs = 300;
const wordsBetweenCalls = 100;

/**
 * Defaults in the scripts stand in only for numbers that the tag leaves out; a written 0 stays 0
 * until `within` lifts it to 1. As a `Map` it knows just these names, whereas a plain object would
 * also answer to an inherited one such as "constructor".
 */
const mockScripts = new Map<string, MockScript>(
  Object.entries({
    "text-only": (writer, [ms = 2_000]) => [writer.count(within(ms / WORD_MS, maxWords))],

    "multi-tool": (writer) => [
      writer.think("This takes two files."),
      ...times(2, (n) => numberedFile(n, { pieceMs: WORD_MS, ms: toolMs })),
      writer.say("Both files are written."),
    ],

    "many-tools": (writer, [count = 10, ms = 0]) => [
      ...times(within(count, maxSteps), (n) => numberedFile(n, { ms: Math.min(ms, maxPauseMs) })),
      writer.say("All files are written.", "text", 0),
    ],

    "many-segments": (writer, [count = 10]) =>
      times(within(count, maxSteps), (n) => [writer.count(3, 5), numberedFile(n)]).flat(),

    // Words come in runs of 100 with a file written after each full run. `[mock:rate,25,10]` makes
    // 250 words at a pause of 40 ms: runs of 100, 100 and 50, with two files between them.
    rate: (writer, [perSecond = 100, seconds = 10]) => {
      const words = within(perSecond * seconds, maxWords);
      return times(Math.ceil(words / wordsBetweenCalls), (n) => {
        // `n` counts from 1, so `n - 1` full runs lie behind this one and the last run gets what
        // remains.
        const length = Math.min(wordsBetweenCalls, words - (n - 1) * wordsBetweenCalls);
        // A rate of 0 would otherwise divide by zero and give an endless pause.
        const text = writer.count(length, 1_000 / Math.max(1, perSecond));
        return length === wordsBetweenCalls ? [text, numberedFile(n)] : [text];
      }).flat();
    },

    "mid-disconnect": (writer, [pieces = 5]) => [
      writer.count(within(pieces, maxWords)),
      { kind: "fail", code: "unexpected", message: "The reply broke off.", dropsLine: true },
      writer.count(5),
    ],

    // The numbers of the tag go unused here; the message id is what the session is made from.
    poster: (writer, _, { id }) => [liveSession(id), writer.say("The desktop is ready.")],

    "live-session": (writer, _, { id }) => [
      liveSession(id),
      {
        kind: "tool",
        name: "notify",
        input: { title: "The desktop is ready", body: "Have a look at it." },
        result: { content: "Sent" },
      },
      writer.say("The desktop is ready."),
    ],

    "doc-shapes": (writer) => [
      ...sampleDocuments.map(({ path, content }) => writeFile(path, content, { pieceMs: 20 })),
      writer.say("The five documents are written."),
    ],

    showcase,

    drive: (writer) => [
      writer.say("The drive has something to mention now.", "text", 0),
      {
        kind: "drive",
        items: [
          { name: "report (1).pdf", type: "file" },
          { name: "a]b.txt", type: "file" },
          { name: "old", type: "folder" },
        ],
      },
    ],

    history: (writer, [turns = 10]) => [
      writer.say("Writing the history.", "text", 0),
      { kind: "history", turns: within(turns, maxHistoryTurns) },
    ],
  } satisfies Record<string, MockScript>),
);

/** The script that the first known tag of a message names, else the ordinary one. */
export function scriptFor(prompt: Prompt): Script {
  // A fresh writer for each call starts the numbers at 1 again, so building the script anew for
  // the same message repeats the same text.
  const writer = new ScriptWriter();
  // An unknown tag is passed over rather than ending the search: `[mock:nope] [mock:drive]` plays
  // `drive`.
  for (const { name, numbers } of mockTagsOf(prompt.text)) {
    const script = mockScripts.get(name);
    if (script) return script(writer, numbers, prompt);
  }
  return ordinaryScript(writer, prompt);
}

function ordinaryScript(writer: ScriptWriter, { text, files }: Prompt): Script {
  const query = withoutMockTags(text);
  // Without files this is the empty string, and the `&&` below then adds nothing to the sentence.
  const names = files.map(({ fileName, path }) => fileName ?? path).join(", ");
  const thought = writer.think("Let me see what there is about this.");
  const answer = writer.say(
    `I got your message${names && ` with ${names}`}, and will look around.`,
  );
  return [
    thought,
    answer,
    {
      kind: "tool",
      name: "space_search",
      input: { query },
      ms: toolMs,
      // A function, because the search is at hand only while the step is played; `playCallResult`
      // calls it once the pause is over.
      result: ({ search }) => search(query),
    },
    writeFile("answer.md", answer.text, {
      ms: toolMs,
      ask: {
        title: "Save the answer as a file?",
        description: "It would be written to answer.md.",
        elements: [
          { type: "button", id: "reject", label: "Skip", input: { decision: "reject" } },
          {
            type: "button",
            id: "approve",
            label: "Allow",
            input: { decision: "approve" },
            variant: "primary",
          },
        ],
      },
    }),
    writer.say("That is all."),
  ];
}

/**
 * The number is in both path and content, so calls of one script write different files.
 */
function numberedFile(number: number, more?: Partial<ToolStep>): ToolStep {
  return writeFile(`file-${number}.txt`, `This is file ${number}.\n`, more);
}

function liveSession(messageId: string): ToolStep {
  // Derived from the message, so a script that is built again names the same session instead of a
  // new one.
  const row = { sessionId: deterministicUuid("live-session", messageId), protocol: "vnc" };
  return {
    kind: "tool",
    name: "desktop",
    input: { action: "live_session_create", computerId: "office" },
    ms: toolMs,
    result: { content: "The live session has started.", row },
  };
}

/**
 * Rounds to a whole number from 1 to `max`: 0 gives 1, 2.5 gives 3, and a number too long for the
 * language, read as infinity, gives `max`.
 */
function within(count: number, max: number): number {
  return Math.min(max, Math.max(1, Math.round(count)));
}

/** Counts from 1. */
function times<Item>(length: number, make: (number: number) => Item): Item[] {
  return Array.from({ length }, (_, index) => make(index + 1));
}
