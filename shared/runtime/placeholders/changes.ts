import { EmptyModule } from "../runtime-module.ts";

/** Knows no file changes, so nothing can be undone. */
export class ChangesPlaceholder extends EmptyModule {
  hasRestorablePathsForMessage(_messageId: string): boolean {
    return false;
  }

  isMessageCheckpointExpired(_messageId: string): boolean {
    return false;
  }
}
