import type { RequiredActionButton } from "#shared/types/chat.ts";
import { withoutLinkTargets } from "#shared/url/markdown-links.ts";
import type { Reply, Segment, ToolCall } from "../turns/reply.ts";
import { withoutMockTags } from "./mock-tags.ts";
import { msPerWord, type Prompt, toolMs, writeFile } from "./script-writer.ts";
import type { Script, TextStep } from "./steps.ts";

/** The client adds the way out itself. */
export const allowButton: RequiredActionButton[] = [
  {
    type: "button",
    id: "approve",
    label: "Allow",
    input: { decision: "approve" },
    variant: "primary",
  },
];

const quotedChars = 80;

/**
 * The answer to a message that names no script. Its texts repeat none of the user's words, or the next
 * search for those would find it.
 */
export function ordinaryScript({ text, files }: Prompt): Script {
  const query = withoutLinkTargets(withoutMockTags(text));
  const names = files.map(({ fileName, path }) => fileName ?? path).join(", ");
  const start = [
    `I got your message${names && ` with ${names}`}.`,
    "I play a script here: no model reads what you write. Whoever starts the service names one in `MODEL_URL`.",
    "Let me see whether it has come up in your conversations before.",
  ];
  return [
    say(thoughtAbout(query), "thinking"),
    say(start.join(" ")),
    {
      kind: "tool",
      name: "space_search",
      input: { action: "messages", query },
      ms: toolMs,
      carryOut: async (around) => ({ output: await around.search(query) }),
    },
    writeFile("answer.md", `# Asked\n\n${query}\n`, {
      ms: toolMs,
      ask: {
        title: "Keep your question as a file?",
        description: "It would be written to answer.md.",
        elements: allowButton,
      },
    }),
    say(outcome),
  ];
}

function say(text: TextStep["text"], type: TextStep["type"] = "text"): TextStep {
  return { kind: "text", type, text, wordMs: msPerWord };
}

function thoughtAbout(query: string): string {
  if (!query) return "There are files, and no words. They may belong to an earlier conversation.";
  const quoted = query.length > quotedChars ? `${query.slice(0, quotedChars)}…` : query;
  return `The user writes "${quoted}". An earlier conversation may say more about that.`;
}

function outcome({ segments }: Reply): string {
  const [search, file] = segments.filter(isCall);
  const count = search?.content.result?.total ?? 0;
  const found =
    count === 0
      ? "This is the first time that it comes up in your conversations."
      : `It has come up in ${count === 1 ? "one earlier message" : `${count} earlier messages`}.`;
  const isSaved = file?.content.status === "success";
  return `${found} ${isSaved ? "Your question is in answer.md now." : "I have saved nothing."}`;
}

function isCall(segment: Segment): segment is ToolCall {
  return segment.type === "tool_call";
}
