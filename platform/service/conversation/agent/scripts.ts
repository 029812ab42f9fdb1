/*
 * Picks the script that answers a message. scriptFor asks several sources in a fixed order and
 * falls back to the ordinary script; one of them, namedScript, looks up the tags of the message in
 * a map of script makers. A maker gets a fresh writer, the numbers of the tag and the prompt with
 * the tag's words. Counts from a tag are bounded before they set the size of a script or of what
 * it arranges. Work on the surroundings is wrapped in arrange steps, so building a script does not
 * yet do it.
 */
import { officeId } from "../../computers/hosted/office.ts";
import type { Reply } from "../turns/reply.ts";
import { browse } from "./browse.ts";
import { sampleDocuments } from "./documents.ts";
import { links } from "./links.ts";
import { longText, plainAnswer, richAnswer } from "./long-texts.ts";
import { type MockTag, mockTagsOf } from "./mock-tags.ts";
import { appScript, newApp } from "./new-app.ts";
import { allowButton, ordinaryScript } from "./ordinary-script.ts";
import { playedScript } from "./played-steps.ts";
import { sampleFiles } from "./sample-files.ts";
import { editGuides } from "./sample-guides.ts";
import {
  deleteFile,
  liveSession,
  maxPauseMs,
  maxSteps,
  msPerWord,
  type Prompt,
  ScriptWriter,
  toolMs,
  writeFile,
} from "./script-writer.ts";
import { showcase } from "./showcase.ts";
import type { ArrangeStep, Script, ToolStep } from "./steps.ts";
import { teammateScript } from "./teammate.ts";

/**
 * The numbers arrive by position, and a maker gives its defaults while destructuring, so a default
 * applies where the tag has no number at that place. A given 0 is kept and reaches the bounds
 * check.
 */
type MockScript = (
  writer: ScriptWriter,
  numbers: number[],
  prompt: Prompt & Pick<MockTag, "words">,
) => Script;

const maxWords = 200_000;
const maxHistoryTurns = 50_000;
const maxBrowserTabs = 2_000;
const maxReleases = 5_000;
const maxApiKeys = 20_000;
const maxBookmarks = 20_000;
const maxVisitedPages = 20_000;

const wordsBetweenCalls = 100;

/**
 * It ends in a colon because writer.say appends the next three numbers to it.
 */
const paragraph =
  "This paragraph stands between two tool calls. It has **bold words** and `some code`, and is long enough to wrap in the column:";

/**
 * A Map finds only the names listed here, whereas a lookup in a plain object would also find
 * inherited ones such as "constructor".
 */
const mockScripts = new Map<string, MockScript>(
  Object.entries({
    "text-only": (writer, [ms = 2_000]) => {
      // The tag gives a duration: 2,000 ms at 50 ms a word asks for 40 words. The same total is
      // then divided by the number of words the text really has, so the duration holds even if
      // longText returns more or fewer: 50 words would take 40 ms each.
      const words = within(ms / msPerWord, maxWords);
      const text = longText(writer, words);
      return [
        {
          kind: "text",
          type: "text",
          text,
          wordMs: (words * msPerWord) / text.split(/\s+/).length,
        },
      ];
    },

    "multi-tool": (writer) => [
      writer.think("This takes two files."),
      ...times(2, (n) => numberedFile(n, { pieceMs: msPerWord, ms: toolMs })),
      writer.say("Both files are written."),
    ],

    "many-tools": (writer, [count = 10, ms = 0]) => [
      ...times(within(count, maxSteps), (n) => numberedFile(n, { ms: Math.min(ms, maxPauseMs) })),
      writer.say("All files are written.", "text", 0),
    ],

    "many-segments": (writer, [count = 10]) =>
      times(within(count, maxSteps), (n) =>
        n % 2 === 1 ? writer.say(paragraph, "text", 5) : numberedFile(n / 2, { pieceMs: 5, ms: 5 }),
      ),

    // The product of both numbers is the total of words, sent in pieces of 100 with a call after
    // each full piece. The defaults give 1,000 words, so ten pieces and ten calls.
    rate: (writer, [perSecond = 100, seconds = 10], { words: flags }) => {
      const call = flags.includes("reads") ? numberedRead : numberedFile;
      const words = within(perSecond * seconds, maxWords);
      return times(Math.ceil(words / wordsBetweenCalls), (n) => {
        // The last piece takes what is left. With 250 words the pieces are 100, 100 and 50, and
        // the short one has no call after it.
        const length = Math.min(wordsBetweenCalls, words - (n - 1) * wordsBetweenCalls);
        // At 100 words a second a word takes 10 ms. The lower bound of 1 keeps a rate of 0 from
        // dividing by zero.
        const text = writer.count(length, 1_000 / Math.max(1, perSecond));
        return length === wordsBetweenCalls ? [text, call(n)] : [text];
      }).flat();
    },

    "mid-disconnect": (writer, [pieces = 5]) => [
      writer.count(within(pieces, maxWords)),
      { kind: "fail", code: "unexpected", message: "The reply broke off.", dropsLine: true },
      writer.count(5),
    ],

    poster: (writer, _, { id }) => [
      { ...liveSession(id), ms: toolMs },
      writer.say("The desktop is ready."),
    ],

    "live-session": (writer, _, { id }) => [
      {
        ...liveSession(id),
        // The screen is looked up when the input is asked for, not when the script is built;
        // without one, the office computer is used.
        inputByThen: (around) => ({ computerId: around.findScreen() ?? officeId }),
        ms: toolMs,
      },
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

    showcase: (_writer, _, prompt) => showcase(prompt),

    // Without a number, timeoutMs stays undefined; no default is set here. The closing text is
    // passed as a function because the decision does not exist yet when the script is built.
    approval: (_, [timeoutMs]) => [
      {
        kind: "tool",
        name: "terminal",
        input: { action: "run", command: "rm -r build" },
        ask: {
          title: "Run this command?",
          description: "rm -r build",
          elements: allowButton,
          timeoutMs,
        },
        ms: toolMs,
        result: { content: "Removed build" },
      },
      { kind: "text", type: "text", text: decisionSentence, wordMs: msPerWord },
    ],

    // Each number yields two steps, one that prepares the file and one that changes it, so the
    // default of 3 gives six steps and covers all three kinds once.
    changes: (writer, [count = 3]) => [
      ...times(within(count, maxSteps), changeOfFile).flat(),
      writer.say("The files are changed.", "text", 0),
    ],

    expire: (writer) => [
      arrange((around) => around.expireChanges()),
      writer.say("The history of the files is gone.", "text", 0),
    ],

    // Any tag without the word "offline" switches the office on.
    computer: (writer, _, { words }) => {
      const state = words.includes("offline") ? "offline" : "online";
      return [
        arrange((around) => around.switchOffice(state)),
        writer.say(`Office is ${state}.`, "text", 0),
      ];
    },

    "browser-tabs": (writer, [count = 10]) => [
      arrange((around) => around.openBrowser(within(count, maxBrowserTabs))),
      writer.say("The browser is open.", "text", 0),
    ],

    "cloud-browser": (writer, [count = 10]) => [
      arrange((around) => around.openCloudBrowser(within(count, maxBrowserTabs))),
      writer.say("The cloud browser is open.", "text", 0),
    ],

    browse,

    // Only the upper bound is applied, because 0 releases is a valid request that within would
    // raise to 1.
    app: (writer, [releases = 0], prompt) =>
      newApp(writer, prompt, "", Math.min(releases, maxReleases)),

    subscriptions: (writer) => [
      arrange((around) => {
        around.subscribe("thread.finished", "Weekly report");
        around.subscribe("terminal.exited", null);
      }),
      writer.say("I am watching two things.", "text", 0),
    ],

    links: (_writer, _, prompt) => links(prompt),

    // A missing number stays undefined, so the default of sampleFiles applies and no log is made.
    files: (_writer, [logMegabytes], prompt) => sampleFiles(prompt, logMegabytes),

    edits: (_writer, _, prompt) => editGuides(prompt),

    automation: (writer) => [
      {
        kind: "tool",
        name: "automation",
        input: { action: "create", name: "Morning check", schedule: "0 9 * * 1-5" },
        // The path is known only once the upload has been made, so the config is put together at
        // that moment. The prompt in it names text-only, a key of this same map.
        inputByThen: (around) => ({
          config: {
            prompt: "[mock:text-only] Is there anything new in these notes?",
            quiet: true,
            files: [{ path: around.uploadFile("notes.md", "# Notes\n\nNothing new.\n") }],
          },
        }),
        ms: toolMs,
      },
      {
        kind: "tool",
        name: "automation",
        input: { action: "run", name: "Morning check" },
      },
      writer.say("I look at your notes each workday at nine."),
    ],

    drive: (writer) => [
      arrange((around) => {
        // Parentheses and square brackets also mark links in markdown, so these names test
        // whatever writes them into a link.
        around.putDriveItem("report (1).pdf", "file");
        around.putDriveItem("a]b.txt", "file");
        around.putDriveItem("old", "folder");
      }),
      writer.say("The drive has something to mention now.", "text", 0),
    ],

    // Here too 0 is allowed and means no API keys, so only the maximum is enforced.
    vault: (writer, [apiKeys = 0]) => [
      arrange((around) => around.fillVault(Math.min(apiKeys, maxApiKeys))),
      writer.say("The vault has something to show now.", "text", 0),
    ],

    bookmarks: (writer, [count = 10]) => [
      arrange((around) => around.addBookmarks(within(count, maxBookmarks))),
      writer.say("The bookmarks bar has something to show now.", "text", 0),
    ],

    visits: (writer, [count = 100]) => [
      arrange((around) => around.addVisits(within(count, maxVisitedPages))),
      writer.say("The history has something to show now.", "text", 0),
    ],

    extensions: (writer, _, { words }) =>
      words.includes("none")
        ? [
            arrange((around) => around.removeExtensions()),
            writer.say("The browser has no extensions now.", "text", 0),
          ]
        : [
            arrange((around) => around.installExtensions()),
            writer.say("The browser has extensions now.", "text", 0),
          ],

    storages: (writer) => [
      arrange((around) => around.connectBuckets()),
      writer.say("Two buckets are connected now.", "text", 0),
    ],

    keys: (writer, [count = 2]) => [
      arrange((around) => around.addApiKeys(Math.min(count, maxApiKeys))),
      writer.say("The space has API keys now.", "text", 0),
    ],

    // The answers are given as a function and not as finished texts, so up to 50,000 turns do not
    // have to be held in the script.
    history: (writer, [turns = 10], { words, samplesUrl }) => [
      writer.say("Writing the history.", "text", 0),
      {
        kind: "history",
        turns: within(turns, maxHistoryTurns),
        answer: words.includes("rich") ? (turn) => richAnswer(turn, samplesUrl) : plainAnswer,
      },
    ],
  } satisfies Record<string, MockScript>),
);

/** The script that the first known tag of a message names. */
function namedScript(prompt: Prompt): Script | null {
  // Tags with unknown names are skipped. After the first known one the loop ends, so further tags
  // have no effect.
  for (const { name, numbers, words } of mockTagsOf(prompt.text)) {
    const script = mockScripts.get(name);
    if (script) return script(new ScriptWriter(), numbers, { ...prompt, words });
  }
  return null;
}

/** What is played where no model answers. */
export function scriptFor(prompt: Prompt): Script {
  // The order decides which source wins when several could answer. A source declines with null or
  // undefined; an empty script would still count as an answer.
  const writer = new ScriptWriter();
  return (
    playedScript(prompt.text) ??
    teammateScript(writer, prompt.text) ??
    appScript(writer, prompt) ??
    namedScript(prompt) ??
    ordinaryScript(prompt)
  );
}

/**
 * The path depends on the number alone, so callers pass different numbers to get different files.
 * many-segments passes n / 2 for even n, which gives 1, 2, 3 without gaps.
 */
function numberedFile(number: number, more?: Partial<ToolStep>): ToolStep {
  return writeFile(`file-${number}.txt`, `This is file ${number}.\n`, more);
}

function numberedRead(number: number): ToolStep {
  const input = { action: "read", path: `file-${number}.txt` };
  return { kind: "tool", name: "fs", input, result: { content: `This is file ${number}.` } };
}

/** In turn a new file, a changed and a deleted one. */
function changeOfFile(number: number): Script {
  // The remainder picks the kind: 1 is new, 2 is changed, 3 is deleted, 4 is new again. The number
  // in the path keeps files of the same kind apart.
  const before = `First line\nOld line of file ${number}\nLast line\n`;
  const kind = ["deleted", "new", "changed"][number % 3];
  const path = `${kind}-${number}.txt`;
  return [
    arrange((around) => around.putFile(null, path, kind === "new" ? null : before)),
    kind === "deleted" ? deleteFile(path) : writeFile(path, before.replace("Old", "New")),
  ];
}

function arrange(act: ArrangeStep["arrange"]): ArrangeStep {
  return { kind: "arrange", arrange: act };
}

/**
 * Takes the latest tool call of the reply, so it has to be played after the call it speaks of.
 * Without a decision the sentence says "undefined".
 */
function decisionSentence({ segments }: Reply): string {
  const call = segments.findLast((segment) => segment.type === "tool_call");
  return `The decision was ${call?.content.meta?.decision}.`;
}

/**
 * Rounds first, then bounds: 0 and negative numbers become 1, 2.5 becomes 3, and anything above
 * the maximum becomes the maximum. Use it only where zero makes no sense.
 */
function within(count: number, max: number): number {
  return Math.min(max, Math.max(1, Math.round(count)));
}

/** Counts from 1. */
function times<Item>(length: number, make: (number: number) => Item): Item[] {
  return Array.from({ length }, (_, index) => make(index + 1));
}
