import { msg, t } from "@lingui/core/macro";
import type { JsonRecord } from "../../types/chat.ts";
import { labelText, truncateShort } from "../label-text.ts";
import { about, awaited, byAction, type Label, onComputer, optional } from "./label-table.ts";

const CURSOR_ACTIONS = [
  "input_click",
  "input_double_click",
  "input_mouse_down",
  "input_mouse_up",
  "input_move",
  "input_drag",
  "input_scroll",
];
const KEYBOARD_ACTIONS = ["input_type", "input_key"];

export const DESKTOP_ACTION_LABELS: Record<string, Label> = {
  live_session_create: "Start live session",
  live_session_close: "End live session",
  live_session_list: "List live sessions",
  screen_capture: "Take desktop screenshot",
  list_displays: "List displays",
  ...Object.fromEntries(CURSOR_ACTIONS.map((action) => [action, msg`Needs real cursor`])),
  ...Object.fromEntries(KEYBOARD_ACTIONS.map((action) => [action, msg`Needs real keyboard`])),
  screen_info: "Get screen size",
  window_get_active: "Get active window",
  permissions_check: "Check desktop permissions",
  app_list: "Listing installed apps",
  app_start: "Using app",
  app_stop: "Stop using app",
  app_status: "Check app status",
  app_inspect: "Inspecting app",
  app_press: "Pressing app control",
  app_set_value: "Typing in app field",
  app_capture: "Capturing app",
  window_raise: "Raising app window",
  window_place: "Placing app window",
};

const point = about((input) => ({ x: awaited(input.x), y: awaited(input.y) }));
const app = about((input) => labelText(input.appName, "app"));

export const desktopActionLabel = byAction(
  {
    ...DESKTOP_ACTION_LABELS,
    live_session_create: (input) => `Create live session${optional(" (", input.resolution, ")")}`,
    input_click: point(({ x, y }) => t`Click at (${x}, ${y})`),
    input_double_click: point(({ x, y }) => t`Double-click at (${x}, ${y})`),
    input_mouse_down: point(({ x, y }) => t`Press button at (${x}, ${y})`),
    input_mouse_up: point(({ x, y }) => t`Release button at (${x}, ${y})`),
    input_type: (input) => t`Type "${truncateShort(input.text)}"`,
    input_key: (input) => t`Press ${labelText(input.key, "key")}`,
    input_move: point(({ x, y }) => t`Move to (${x}, ${y})`),
    input_drag: dragLabel,
    input_scroll: point(({ x, y }) => t`Scroll at (${x}, ${y})`),
    app_list: ({ query }) =>
      query ? `List apps matching "${truncateShort(query)}"` : "List installed apps",
    app_start: (input) => t`Use ${labelText(input.appName || input.bundleId, "app")}`,
    app_inspect: app((app) => t`Inspect ${app}`),
    app_press: msg`Press app control`,
    app_set_value: (input) => t`Set app value "${truncateShort(input.value)}"`,
    app_capture: msg`Capture app`,
    window_place: point(({ x, y }) => t`Place window at (${x}, ${y})`),
  },
  (input) => `Desktop ${labelText(input.action)}`,
);

export const desktopActivityLabel = onComputer(
  byAction(
    {
      ...DESKTOP_ACTION_LABELS,
      app_start: app((app) => t`Using ${app}`),
      app_inspect: app((app) => t`Inspecting ${app}`),
      app_press: (input) => `Pressing app control${optional(" in ", input.appName)}`,
      app_set_value: app((app) => t`Typing in ${app}`),
      app_capture: app((app) => t`Capturing ${app}`),
    },
    "Desktop action",
  ),
);

function dragLabel({ x, y, toX, toY }: JsonRecord): string {
  return t`Drag (${awaited(x)},${awaited(y)}) → (${awaited(toX)},${awaited(toY)})`;
}
