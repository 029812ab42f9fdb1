/*
 * Keeps the default browser prompt off; requesting, dismissing and clearing all do nothing.
 */
import { EmptyModule } from "../runtime-module.ts";

export class DefaultBrowserPlaceholder extends EmptyModule {
  readonly shouldPromptDefault: boolean = false;

  async requestDefault() {}

  dismissPrompt() {}

  clearPromptDismissal() {}
}
