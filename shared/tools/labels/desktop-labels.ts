/*
 * Words the labels for desktop calls in two voices built on one base table. DESKTOP_ACTION_LABELS
 * holds fixed texts, and both builders spread it first and then replace rows with ones that read
 * the input. desktopActionLabel describes the call, while desktopActivityLabel tells what is going
 * on and leaves more of the base rows in place.
 */
import { msg, t } from "@lingui/core/macro";
import type { JsonRecord } from "../../types/chat.ts";
import { labelText, truncateShort } from "../label-text.ts";
import { about, awaited, byAction, type Label, onComputer, otherAction } from "./label-table.ts";

/**
 * These actions share one base text, which the activity label shows. desktopActionLabel replaces
 * it for each of them, so an action added here needs a row there too, or its call label will also
 * read "Needs real cursor".
 */
const cursorActions = [
  "input_click",
  "input_double_click",
  "input_mouse_down",
  "input_mouse_up",
  "input_move",
  "input_drag",
  "input_scroll",
];
const keyboardActions = ["input_type", "input_key"];

/**
 * An edit here reaches the activity label and any call label that has no row of its own.
 */
export const DESKTOP_ACTION_LABELS: Record<string, Label> = {
  live_session_create: msg`Start live session`,
  live_session_close: msg`End live session`,
  live_session_list: msg`List live sessions`,
  screen_capture: msg`Take desktop screenshot`,
  list_displays: msg`List displays`,
  ...Object.fromEntries(cursorActions.map((action) => [action, msg`Needs real cursor`])),
  ...Object.fromEntries(keyboardActions.map((action) => [action, msg`Needs real keyboard`])),
  screen_info: msg`Get screen size`,
  window_get_active: msg`Get active window`,
  permissions_check: msg`Check desktop permissions`,
  app_list: msg`Listing installed apps`,
  app_start: msg`Using app`,
  app_stop: msg`Stop using app`,
  app_status: msg`Check app status`,
  app_inspect: msg`Inspecting app`,
  app_press: msg`Pressing app control`,
  app_set_value: msg`Typing in app field`,
  app_capture: msg`Capturing app`,
  window_raise: msg`Raising app window`,
  window_place: msg`Placing app window`,
};

/**
 * Missing coordinates show as "…", so a click with just x = 10 reads "Click at (10, …)".
 */
const point = about((input) => ({ x: awaited(input.x), y: awaited(input.y) }));
const app = about((input) => labelText(input.appName));

/**
 * The spread has to stay first, since later keys win; placed last, it would undo the rows below.
 */
export const desktopActionLabel = byAction(
  {
    ...DESKTOP_ACTION_LABELS,
    live_session_create: (input) => {
      const resolution = labelText(input.resolution);
      return resolution ? t`Create live session (${resolution})` : t`Create live session`;
    },
    input_click: point(({ x, y }) => t`Click at (${x}, ${y})`),
    input_double_click: point(({ x, y }) => t`Double-click at (${x}, ${y})`),
    input_mouse_down: point(({ x, y }) => t`Press button at (${x}, ${y})`),
    input_mouse_up: point(({ x, y }) => t`Release button at (${x}, ${y})`),
    input_type: (input) => t`Type "${{ text: truncateShort(input.text) }}"`,
    input_key: (input) => {
      const key = labelText(input.key);
      return key ? t`Press ${key}` : t`Press key`;
    },
    input_move: point(({ x, y }) => t`Move to (${x}, ${y})`),
    input_drag: dragLabel,
    input_scroll: point(({ x, y }) => t`Scroll at (${x}, ${y})`),
    // The query itself is tested, so an empty one gives the plain list label.
    app_list: ({ query }) =>
      query ? t`List apps matching "${{ query: truncateShort(query) }}"` : t`List installed apps`,
    // An empty appName falls through to bundleId. The activity row for this action looks at
    // appName alone. The local app hides the helper of the same name.
    app_start: (input) => {
      const app = labelText(input.appName || input.bundleId);
      return app ? t`Use ${app}` : t`Use app`;
    },
    app_inspect: app((app) => (app ? t`Inspect ${app}` : t`Inspect app`)),
    app_press: msg`Press app control`,
    app_set_value: (input) => t`Set app value "${{ value: truncateShort(input.value) }}"`,
    app_capture: msg`Capture app`,
    window_place: point(({ x, y }) => t`Place window at (${x}, ${y})`),
  },
  otherAction((action) => t`Desktop ${action}`),
);

/**
 * An unknown action gets a fixed text here, where desktopActionLabel quotes the action.
 */
export const desktopActivityLabel = onComputer(
  byAction(
    {
      ...DESKTOP_ACTION_LABELS,
      app_start: app((app) => (app ? t`Using ${app}` : t`Using app`)),
      app_inspect: app((app) => (app ? t`Inspecting ${app}` : t`Inspecting app`)),
      app_press: app((app) => (app ? t`Pressing app control in ${app}` : t`Pressing app control`)),
      app_set_value: app((app) => (app ? t`Typing in ${app}` : t`Typing in app`)),
      app_capture: app((app) => (app ? t`Capturing ${app}` : t`Capturing app`)),
    },
    msg`Desktop action`,
  ),
);

/**
 * Each of the four values is awaited by itself: x = 10 and y = 20 without a target give "Drag
 * (10,20) → (…,…)".
 */
function dragLabel({ x, y, toX, toY }: JsonRecord): string {
  const from = `${awaited(x)},${awaited(y)}`;
  const to = `${awaited(toX)},${awaited(toY)}`;
  return t`Drag (${from}) → (${to})`;
}
