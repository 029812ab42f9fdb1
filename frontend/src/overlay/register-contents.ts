import { PanelContentKey } from "#shared/types/overlay.ts";
import { registerPanelContent } from "./panel-content.ts";
import { SplitResizeHandle } from "./split-resize-handle.tsx";
import { ToastHost } from "./toasts/toast-host.tsx";

// What panels can show. A large content comes by `lazy(() => import(…))`.

registerPanelContent(PanelContentKey.SplitResizeHandle, SplitResizeHandle);
registerPanelContent(PanelContentKey.ToastHost, ToastHost);
