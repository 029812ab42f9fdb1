import type { JsonRecord } from "#shared/types/chat.ts";

/** An input may also be written as `{write: {path, content}}`. */
export function flatInput(input: JsonRecord): JsonRecord {
  const [action, ...others] = Object.keys(input).filter((key) => key !== "_reason");
  if (!action || others.length > 0 || action === "action") return input;
  const wrapped = input[action];
  return typeof wrapped === "object" ? { ...wrapped, action } : { ...input, action };
}

/**
 * What conditions are held against: the input, with one name for what the agent may call otherwise. Whoever carries a
 * call out reads it here too, or a rule would look at something else.
 */
export function callFields(toolName: string, input: JsonRecord): JsonRecord {
  const fields = flatInput(input);
  const isBareCommand = toolName === "terminal" && ("command" in input || "cmd" in input);
  return {
    ...fields,
    action: isBareCommand ? (input.action ?? "run") : fields.action,
    command: fields.command ?? fields.cmd,
    computerId: fields.computerId || (fields.on as JsonRecord | undefined)?.computerId,
    container_drive_item_id:
      fields.container_drive_item_id || fields.container_id || fields.containerId,
  };
}
