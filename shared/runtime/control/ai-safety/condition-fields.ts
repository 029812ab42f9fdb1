/*
 * Lists, for each tool, the parts of its input that a rule's conditions can look at, and which
 * operators suit each type of part. Small builders make the fields, constants hold those that
 * several tools share, and one table puts them together by tool. ConditionDraft takes a tool's
 * list through policyFieldsOf and draws from it the offered fields, operators and values, so the
 * order and names in the table show directly in the editor.
 */
import { msg } from "@lingui/core/macro";
import { ownValue } from "../../../json.ts";
import type { MessageDescriptor } from "../../../locale/i18n.ts";
import type { ConditionOperator } from "../../../types/tool-policy.ts";
import type { ToolNamespace } from "../../../types/tool-vocabulary.ts";

/**
 * Picks the row of operatorsByType. Only "enum" has "oneOf", so a condition on an id takes a
 * single value.
 */
export type PolicyFieldType = "string" | "number" | "enum";

/** Whose names a field offers; its values are their ids. */
export type PolicyValueSource = "computers" | "containers" | "automations" | "databases";

/** A part of a tool's input that conditions can look at. */
export interface PolicyField {
  /**
   * Stored in a condition as its field, and looked up by it, so it has to be unique within one
   * tool's list. After a renaming, older conditions no longer find their field and show the bare
   * name as label.
   */
  name: string;
  /**
   * Stays a descriptor until the options are built, so this table can be made once at load and
   * still follow the language.
   */
  label: MessageDescriptor;
  type: PolicyFieldType;
  /**
   * The values offered for choice, in this order. None may contain a comma, because a condition
   * with "oneOf" keeps its values in one string and splits it at commas.
   */
  enumValues?: readonly string[];
  /**
   * Where set, the offered values come from the names in this source and enumValues is not looked
   * at. It also limits the field to one condition in a draft.
   */
  valueSource?: PolicyValueSource;
}

/** The first is that of a new condition. */
export const operatorsByType: Record<PolicyFieldType, readonly ConditionOperator[]> = {
  string: ["eq", "contains", "startsWith", "endsWith", "matches"],
  number: ["eq", "gt", "lt", "gte", "lte"],
  enum: ["eq", "oneOf"],
};

function text(name: string, label: MessageDescriptor): PolicyField {
  return { name, label, type: "string" };
}

function number(name: string, label: MessageDescriptor): PolicyField {
  return { name, label, type: "number" };
}

/**
 * Named like the operator but makes a field. Such a field begins with "eq" and can be switched to
 * "oneOf".
 */
function oneOf(name: string, label: MessageDescriptor, ...enumValues: string[]): PolicyField {
  return { name, label, type: "enum", enumValues };
}

/**
 * The type is "string", so the text operators apply, and they work on the id, not on the name that
 * is shown.
 */
function idOf(valueSource: PolicyValueSource, name: string, label: MessageDescriptor): PolicyField {
  return { name, label, type: "string", valueSource };
}

/** Takes the names with a blank between them. */
function action(names: string): PolicyField {
  // Splits at each single blank, so "list read" gives two values. Where a long list is joined from
  // several strings, each but the last must end in a blank: without it, "network " and "console"
  // would become one value, "networkconsole".
  return oneOf("action", msg`Action`, ...names.split(" "));
}

/**
 * The constants from here on are shared objects, so a change to one reaches each tool that lists
 * it. Their names follow the spelling of the tool's input, which is why computerId stands beside
 * source_path.
 */
const computer = idOf("computers", "computerId", msg`Computer`);
const container = idOf("containers", "container_drive_item_id", msg`Container drive item`);
const session = text("sessionId", msg`Session`);
const browserTab = text("browserTabId", msg`Browser tab`);
const query = text("query", msg`Query`);
/**
 * A list, to be spread into a tool's fields. The limit and offset are numbers and so can be
 * compared, as in "gt" or "lte".
 */
const page = [query, number("limit", msg`Limit`), number("offset", msg`Offset`)];
const path = text("path", msg`Path`);
const url = text("url", msg`URL`);
const typed = text("text", msg`Text`);
/**
 * The git tool does not use this one: its field has the same name but is labelled as a branch
 * name.
 */
const name = text("name", msg`Name`);
const title = text("title", msg`Title`);
const pattern = text("pattern", msg`Pattern`);
const sourcePath = text("source_path", msg`Source path`);
const targetPath = text("target_path", msg`Target path`);
/**
 * The id is chosen from the known containers and may stand in a draft once; the app name is typed
 * and may be repeated, for instance with two different operators.
 */
const app = [idOf("containers", "appId", msg`App ID`), text("appName", msg`App name`)];
const point = [number("x", msg`X`), number("y", msg`Y`)];

/** What can be told of a call beforehand. A new condition takes the first field that is free. */
const fields: Partial<Record<ToolNamespace, readonly PolicyField[]>> = {
  browser: [
    action(
      "open close sessions nav back reload wait screenshot snapshot content extract find dom network " +
        "console click type fill_form select check uncheck hover key scroll dialog download upload eval " +
        "tab_open tab_close tab_focus tab_move window_open window_close window_focus window_place live",
    ),
    browserTab,
    url,
    typed,
    text("selector", msg`Selector`),
    oneOf("direction", msg`Direction`, "up", "down"),
  ],
  desktop: [
    action(
      "live_session_create live_session_close live_session_list screen_capture " +
        "list_displays input_click input_double_click input_mouse_down input_mouse_up " +
        "input_type input_key input_move input_drag input_scroll screen_info " +
        "window_get_active permissions_check app_list app_start app_stop app_status " +
        "app_inspect app_press app_set_value app_capture window_raise window_place",
    ),
    computer,
    text("appName", msg`App name`),
    text("bundleId", msg`Bundle ID`),
    typed,
    text("key", msg`Key`),
    text("value", msg`Value`),
    ...point,
  ],
  fs: [
    action("list read write delete move copy grep glob info"),
    path,
    container,
    computer,
    sourcePath,
    targetPath,
    pattern,
  ],
  git: [
    action("connect status files diff pull commit revert push branch switch branches pr"),
    idOf("containers", "itemId", msg`Git item ID`),
    text("repoUrl", msg`Git repository URL`),
    path,
    text("branch", msg`Branch`),
    text("name", msg`Branch name`),
    computer,
  ],
  app: [action("create delete list search get"), ...app, name, query],
  appdev: [
    action(
      "code_search publish release_status draft_start draft_stop draft_restart " +
        "draft_status draft_logs draft_stop_blockers visibility check link clone tpl_list " +
        "tpl_tree tpl_read tpl_search",
    ),
    ...app,
    text("componentName", msg`Component`),
    text("template", msg`Template`),
    path,
    query,
  ],
  db: [
    action(
      "create rename connect rotate_credentials delete list enable_realtime " +
        "disable_realtime exec",
    ),
    idOf("databases", "databaseId", msg`Database`),
    name,
    text("sql", msg`SQL`),
    oneOf("sqlRisk", msg`SQL risk`, "low", "unknown"),
  ],
  space_search: [action("messages threads message"), ...page],
  skill: [action("create load unload list delete"), name],
  secret: [
    action("create list connect delete move coll_create coll_list env_create env_list"),
    name,
    text("collection", msg`Collection`),
    text("environment", msg`Environment`),
  ],
  api_key: [action("create revoke list"), name],
  thread: [
    action("create delete list read send wait stop"),
    title,
    text("threadId", msg`Thread ID`),
  ],
  web_search: [query],
  web_fetch: [url],
  http_request: [oneOf("method", msg`Method`, "GET", "POST", "PUT", "PATCH", "DELETE"), url],
  api_docs: [text("source", msg`Source`), text("filter", msg`Filter`)],
  computer: [
    action("create wake repair list stats emergency_disk_inspect emergency_remove_path"),
    computer,
    oneOf("type", msg`Type`, "sandbox", "kernel-computer"),
  ],
  terminal: [
    action("run create write read ctrl wait delete list stats"),
    text("command", msg`Command`),
    text("input", msg`Input`),
    computer,
    session,
    pattern,
  ],
  tovane_docs: [query],
  tab: [
    action("open close activate list screenshot"),
    text("type", msg`Tab type`),
    title,
    url,
    path,
    computer,
  ],
  health: [
    action(
      "capabilities read_samples read_aggregated read_workouts read_sleep_sessions " +
        "read_characteristics read_record read_changes write_samples write_workout " +
        "update_records delete_records authorization_status request_authorization",
    ),
    computer,
  ],
  ai: [
    action("list image_generate audio_synthesize audio_transcribe video_generate"),
    text("modality", msg`Modality`),
    text("prompt", msg`Prompt`),
    text("style", msg`Style`),
    text("voice", msg`Voice`),
    sourcePath,
    targetPath,
  ],
  automation: [
    action("create update enable disable delete list get run"),
    idOf("automations", "id", msg`Automation`),
    name,
  ],
  plan: [action("set unset")],
  subscribe: [action("add remove list")],
  notify: [title],
  agent: [action("create list read update delete")],
  memory: [action("create list get update delete")],
  tools: [action("enable disable")],
};

/** None for a tool whose rule always covers all its calls. */
export function policyFieldsOf(toolId: string): readonly PolicyField[] {
  // A tool missing from the table gives an empty list, not an error. A draft for it then has no
  // next field, and adding a condition does nothing.
  return ownValue(fields, toolId) ?? [];
}
