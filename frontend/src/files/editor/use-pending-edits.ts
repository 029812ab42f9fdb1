import { useEffect, useState } from "react";
import type { PendingFileEdit } from "#shared/diff/edit-hunk.ts";
import type { FileContent } from "#shared/runtime/files/open-file/file-content.ts";
import { watchTurnChangeEdits } from "#shared/runtime/files/open-file/watch-turn-change-edits.ts";
import { runtime } from "../../runtime.ts";

/** What the agent has changed in a file, while the user has neither kept nor undone it. For an observer. */
export function usePendingEdits(content: FileContent): readonly PendingFileEdit[] {
  const [edits, setEdits] = useState<readonly PendingFileEdit[]>([]);
  const { containerId } = content;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the container may be known only once the file is read
  useEffect(() => watchTurnChangeEdits(runtime, content, setEdits), [content, containerId]);
  return edits;
}
