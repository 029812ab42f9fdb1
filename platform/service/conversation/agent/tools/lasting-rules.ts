import type { ToolStep } from "../steps.ts";
import type { CallContext } from "./tool.ts";
import { actionsWith } from "./tools.ts";

/** As the settings call them, where that is not the name itself. */
const shownNames: Record<string, string> = { desktop: "Desktop automation", fs: "File operation" };

/** Which rules the user can store to be asked no more for a call on a device, and for what is allowed along with it. */
export function lastingRules(
  { name, input, facts, permission }: ToolStep,
  { message, service }: CallContext,
): string | undefined {
  if (facts?.computerKind !== "device") return undefined;
  const computer = service.computers.nameIn(message.spaceId, String(facts.computerId));
  if (!computer) return undefined;
  const covered = permission ? actionsWith(permission) : [{ tool: name, actions: [input.action] }];
  const rules = covered.map(({ tool, actions }) => {
    const shown = shownNames[tool] ?? tool.replace(/^./, (letter) => letter.toUpperCase());
    const words = actions.length > 1 ? "is one of" : "is";
    return `"${shown}" where Computer is "${computer}" and Action ${words} ${actions.join(", ")}`;
  });
  const place = 'To be asked no more, add this in the settings under "AI safety", with "Allow":';
  return [place, ...rules].join("\n");
}
