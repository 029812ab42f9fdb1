import type { JsonRecord } from "#shared/types/chat.ts";
import type { Reply } from "../turns/reply.ts";
import { msPerWord } from "./script-writer.ts";
import type { Script, ToolStep } from "./steps.ts";

/** Signs the guest book of the sample site in the user's browser. */
export function browse(): Script {
  const inTab = { browserTabId: "$browserTabId" };
  return [
    { kind: "text", type: "text", text: "I sign the guest book for you.", wordMs: msPerWord },
    {
      ...onDevice("browser", { action: "tab_open" }),
      inputByThen: (around) => ({ url: around.sitePage("/form") }),
    },
    onDevice("tab", { action: "open", type: "browser", ...inTab }),
    onDevice("browser", { action: "snapshot", ...inTab }),
    onDevice("browser", { action: "type", label: "Name", text: "Ada", ...inTab }),
    onDevice("browser", {
      action: "fill_form",
      fields: [
        { text: "E-mail", value: "ada@example.com" },
        { text: "You came", value: "by bus" },
        { text: "I will come again", value: true },
        { text: "What did you like?", value: "The hills in the evening sun" },
      ],
      ...inTab,
    }),
    onDevice("browser", { action: "click", text: "Sign", ...inTab }),
    onDevice("browser", { action: "screenshot", ...inTab }),
    onDevice("browser", { action: "extract", selector: ".entry", ...inTab }),
    { kind: "text", type: "text", text: lastAnswer, wordMs: msPerWord },
  ];
}

function onDevice(name: string, input: JsonRecord): ToolStep {
  return { kind: "tool", name, input, isOnDevice: true, isNeeded: true };
}

/** What the page says in the end, or why it did not come to that. */
function lastAnswer({ segments }: Reply): string {
  const call = segments.findLast((segment) => segment.type === "tool_call");
  const { errorText, result } = call?.content ?? {};
  return errorText ?? String(result?.content ?? "");
}
