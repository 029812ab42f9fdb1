import { detectPlatform } from "#shared/runtime/workspace/frame/controls-layout.ts";
import type {} from "#shared/types/shell-bridge.ts";
import { bindWindowControls } from "../../components/window-controls/bind-window-controls.ts";
import { placeWindowControls } from "../../components/window-controls/window-controls.ts";

// Stands right behind their element, so that the first frame has the buttons of this system: the window can
// be closed or moved out of the way while the page still loads.

const controls = document.getElementById("window-controls") as HTMLElement;
const bridge = window.tovane;
placeWindowControls(controls, detectPlatform());
if (!bridge) controls.dataset.shellHidden = "";
bindWindowControls(controls, bridge?.window ?? {}, bridge?.platform === "darwin");
