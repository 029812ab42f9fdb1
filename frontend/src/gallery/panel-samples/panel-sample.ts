import type { PanelSpec } from "#shared/types/overlay.ts";
import type {
  ModalContentProps,
  PopoverContentProps,
  WidgetContentProps,
} from "../../overlay/panel-content.ts";

type FrameOf<Panel> = Panel extends PanelSpec
  ? Omit<Panel, "id" | "contentKey" | "contentProps" | "anchor">
  : never;

type Callback = keyof (ModalContentProps & PopoverContentProps & WidgetContentProps);

type WithoutCallbacks<Properties> = Properties extends unknown ? Omit<Properties, Callback> : never;

/** What an opener sends: a content gets its callbacks from the frame. */
type SentTo<Content extends (props: never) => unknown> = WithoutCallbacks<Parameters<Content>[0]>;

/** One panel as its opener opens it, in each state that is worth a look. */
export interface PanelSample {
  frame: FrameOf<PanelSpec>;
  states: Record<string, Record<string, unknown>>;
}

export function panelSample<Content extends (props: never) => unknown>(
  frame: PanelSample["frame"],
  states: Record<string, SentTo<Content>>,
): PanelSample {
  return { frame, states };
}
