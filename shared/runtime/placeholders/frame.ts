import { type ControlsLayout, detectPlatform } from "../frame/controls-layout.ts";
import { EmptyModule } from "../runtime-module.ts";

export class FramePlaceholder extends EmptyModule {
  readonly controlsLayout: ControlsLayout = detectPlatform();
  readonly hasWindowControls: boolean = false;
  readonly controlsOnRight: boolean = false;
}
