import { EmptyModule } from "../runtime-module.ts";

export class DefaultBrowserPlaceholder extends EmptyModule {
  clearPromptDismissal() {}
}
