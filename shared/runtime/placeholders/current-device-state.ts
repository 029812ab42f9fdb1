/*
 * Reports no terminals, desktops or browser tabs: the three lists start empty and nothing here
 * fills them.
 */
import { EmptyModule } from "../runtime-module.ts";

export class CurrentDeviceStatePlaceholder extends EmptyModule {
  readonly terminals: { id: string; name?: string; cwd?: string }[] = [];
  readonly desktops: {
    sessionId: string;
    display?: string;
    username?: string;
    canClose: boolean;
  }[] = [];
  readonly liveBrowserTabs: { browserTabId: string; url?: string }[] = [];
}
