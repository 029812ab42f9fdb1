/*
 * Describes a thread's demo controls as plain data for the dev tools: titled sections of items,
 * each with a label and a press handler. The active flags are read from the display while the
 * description is built, so it is a snapshot and has to be built again after a switch changes.
 * Presses go back to the display for the demos and to the composer for the scripted prompts.
 */
import type { MessageDescriptor } from "@lingui/core";
import { t } from "@lingui/core/macro";
import { translate } from "#shared/locale/i18n.ts";
import type { DevToolsContext } from "#shared/runtime/control/dev-tools/dev-tools-registry.ts";
import {
  activityPaginationDemoLabels,
  rootPaginationDemoLabels,
} from "#shared/runtime/conversation/thread/display/pagination-demo.ts";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";

type Item = DevToolsContext["sections"][number]["items"][number];

/** The switches and scripted prompts of a thread, as they stand now. */
export function threadDevPanel({ composer, display }: Thread): DevToolsContext {
  const demos: Item[] = [
    toggle("panels", t`Panels`, display.panelDemo, () => display.togglePanelDemo()),
    toggle("sync-indicator", t`Syncing indicator`, display.syncIndicatorDemoVisible, () =>
      display.toggleSyncIndicatorDemo(),
    ),
    {
      id: "clear-pagination",
      kind: "action",
      label: t`Clear pagination mocks`,
      hint: t`Return root and nested pagination to live state`,
      // Undoes the picks of both pager sections below, which otherwise hold until another state is
      // chosen.
      onPress: () => display.clearPaginationDemo(),
    },
  ];
  // The root and nested pagers have separate states and setters, so one can be mocked while the
  // other keeps its own.
  const root = choice(rootPaginationDemoLabels, display.paginationDemoRoot, (state) =>
    display.setPaginationDemoRoot(state),
  );
  const nested = choice(activityPaginationDemoLabels, display.paginationDemoActivity, (state) =>
    display.setPaginationDemoActivity(state),
  );
  const prompts = mockPrompts().map(([id, script, label, hint]): Item => {
    // A script is sent as an ordinary composer submission: the row "many-tools" submits
    // "[mock:many-tools,30,600]". The result is discarded, so the press handler returns nothing.
    const onPress = () => void composer.submitComposer(`[mock:${script}]`);
    return { id, kind: "action", label, hint, onPress };
  });
  return {
    title: t`Thread`,
    sections: [
      { id: "demo", title: t`Demo`, items: demos },
      { id: "pager-root", title: t`Top history area · 48px`, items: root },
      { id: "pager-nested", title: t`Nested activity`, items: nested },
      { id: "mock-stream", title: t`Fire a mock stream`, items: prompts },
    ],
  };
}

/**
 * Gives a switch its current state and a handler without arguments; the handler flips or picks,
 * and the item itself holds no state that could change.
 */
function toggle(id: string, label: string, active: boolean, onPress: () => void): Item {
  return { id, kind: "toggle", label, active, onPress };
}

/**
 * Shows a one-of-many choice as a row of toggles. The keys of labels are both the item ids and the
 * values handed to choose, and only the one equal to current is active. Pressing the active one
 * chooses it again rather than turning it off.
 */
function choice<State extends string>(
  labels: Record<State, MessageDescriptor>,
  current: State,
  choose: (state: State) => void,
): Item[] {
  // Object.keys is typed as string[], hence the cast; it holds only as long as labels has no keys
  // beyond State.
  return (Object.keys(labels) as State[]).map((state) =>
    toggle(state, translate(labels[state]), state === current, () => choose(state)),
  );
}

/**
 * The id is kept apart from the script because several rows run the same script with other
 * arguments: "many-files", "many-tools" and "many-tools-slow" all start with "many-tools". A
 * function rather than a constant, so the labels are translated each time the panel is built.
 */
function mockPrompts(): [id: string, script: string, label: string, hint: string][] {
  return [
    ["poster", "poster", t`Poster`, t`live view poster in the thread`],
    ["live-session", "live-session", t`Live session + notify`, t`poster card + notify banner`],
    [
      "many-files",
      "many-tools,30,0",
      t`Wrote 30 files`,
      t`instant; expand the run to test max height`,
    ],
    ["many-tools", "many-tools,30,600", t`Tool cards · stream`, t`30 cards, 600ms gap`],
    ["many-tools-slow", "many-tools,40,1200", t`Tool cards · slow`, t`40 cards, 1.2s gap`],
    ["many-segments", "many-segments,60", t`Many segments`, t`60 text+tool blocks`],
    ["multi-tool", "multi-tool", t`Multi tool`, t`thinking + 2 files`],
    ["text-long", "text-only,20000", t`Long text`, t`20s text stream`],
    ["mid-disconnect", "mid-disconnect,3", t`Error mid-stream`, t`fails after a few tokens`],
    ["showcase", "showcase", t`Showcase (settled)`, t`every component, done`],
    ["doc-shapes", "doc-shapes", t`Doc shapes`, t`deck, report, share card, landing, note`],
  ];
}
