/*
 * Works out the header of a tool call's row: its title, its subtitle, its state and the computer
 * it names. The subtitle is found first, because the choice of a title depends on it. Both are
 * then fitted into one shared width, where a subtitle that the title already holds is dropped.
 * Everything is derived from the call and the arguments, and no state is kept between calls.
 */
import { recordOf, textOf } from "../json.ts";
import {
  isRunningToolCall,
  type ToolCallSegment,
} from "../runtime/conversation/thread/records/segments.ts";
import { EXTERNAL_TOOL_SEPARATOR, isExternalToolName } from "../types/tool-vocabulary.ts";
import { activityKindOf, callActivityLabel } from "./activity-kinds.ts";
import { callStateOf } from "./call-state.ts";
import {
  humanizeToolName,
  type ToolLabelContext,
  trimmedText,
  truncateLabel,
} from "./label-text.ts";
import { inputComputerId, normalizeToolInput, toolAction } from "./tool-input.ts";
import { formatToolCallLabel, toolSubtitle } from "./tool-labels.ts";

export interface ComputerInfo {
  label: string | null;
  platform: string | null;
  type: string | null;
}

/** The header of a tool call's row. */
export interface ToolCallBadge {
  isRunning: boolean;
  isRequiredAction: boolean;
  displayTitle: string;
  displaySubtitle?: string;
  computerInfo?: ComputerInfo;
}

/**
 * Title, gap and subtitle share this many characters.
 */
const badgeChars = 72;
/**
 * A subtitle gets at least this much, even beyond the shared width: a title of 70 characters
 * leaves 1, but the subtitle still has room for 8.
 */
const minSubtitleChars = 8;

export function toolCallBadge(
  call: ToolCallSegment,
  computers: Pick<ReadonlyMap<string, ComputerInfo>, "get">,
  errorTitle?: string,
  context?: ToolLabelContext,
): ToolCallBadge {
  const subtitle =
    textOf(recordOf(call.meta?.browserVerification).message) ??
    toolSubtitle(call.name, call.input, context);
  const computerId = inputComputerId(call.input);
  // An error title takes the place of the call's own title, and goes through the same fitting.
  const fitted = fitTitleSubtitle(errorTitle || titleOf(call, subtitle, context), subtitle);
  return {
    isRunning: isRunningToolCall(call),
    isRequiredAction: call.status === "awaiting_action",
    displayTitle: fitted.title,
    displaySubtitle: fitted.subtitle,
    computerInfo: computerId ? computers.get(computerId) : undefined,
  };
}

/** A subtitle repeats the title when that has it whole, as "Read a.md" has "a.md". */
export function fitTitleSubtitle(
  fullTitle: string,
  fullSubtitle?: string,
  width = badgeChars,
): { title: string; subtitle?: string } {
  const [title, subtitle] = [fullTitle.trim(), trimmedText(fullSubtitle)];
  // The blanks around both make this a match of whole words: "Read a.md" holds "a.md", but "Read
  // a.md.bak" does not. A title that fills the width alone also ends here, and is the only one
  // that is cut.
  if (!subtitle || title.length >= width || contains(` ${title} `, ` ${subtitle} `)) {
    return { title: truncateLabel(title, width) };
  }
  // For the title "Read" this is 72 - 4 - 1 = 67. The dots of a cut subtitle come on top of that.
  const room = Math.max(minSubtitleChars, width - title.length - 1);
  return { title, subtitle: truncateLabel(subtitle, room) };
}

/** "mail__send-draft" reads "Send Draft". */
export function appToolTitle(name: string): string {
  const ownName = name.split(EXTERNAL_TOOL_SEPARATOR).at(-1) ?? name;
  return humanizeToolName(ownName.replaceAll("-", " "));
}

function titleOf(call: ToolCallSegment, subtitle?: string, context?: ToolLabelContext): string {
  const { name, input, status, meta } = call;
  const activity = activityLabelOf(call);
  const description = trimmedText(normalizeToolInput(input).description);
  // A description such as "Run MAKE" beside the subtitle "make" would say the same thing twice, so
  // the activity, "Ran", heads the row instead. Case is ignored.
  const repeatsSubtitle = activity && subtitle && contains(description, subtitle);
  // From the most specific to the most general: the app's own name for the tool, the agent's
  // description or the activity, then a label made from the tool's name and input.
  return (
    textOf(meta?.appToolDisplayName) ||
    (repeatsSubtitle ? activity : description || activity) ||
    (isExternalToolName(name)
      ? appToolTitle(name)
      : formatToolCallLabel(name, input, status, context))
  );
}

function activityLabelOf(call: ToolCallSegment): string | undefined {
  const kind = activityKindOf(call.name, toolAction(call.name, call.input));
  // An activity word would hide how these calls ended. Without one, and without a description, the
  // title can come from the label for the status, as in "Cancelled: Read a.md".
  if (!kind || call.status === "error" || call.status === "cancelled") return undefined;
  return callActivityLabel(kind, callStateOf(call));
}

function contains(text: string, part: string): boolean {
  return text.toLowerCase().includes(part.toLowerCase());
}
