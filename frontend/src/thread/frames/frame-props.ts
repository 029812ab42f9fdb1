import type { RenderBlock } from "#shared/runtime/conversation/thread/display/blocks/render-block.ts";
import type { ThreadTab } from "#shared/runtime/conversation/thread/tab/thread-tab.ts";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import type { ChatFileRef } from "#shared/types/chat.ts";

/** What a row gets. It rests while all of these stay the same. */
export interface FrameProps {
  block: RenderBlock;
  store: Thread;
  tab: ThreadTab;
  onImageClick(url: string): void;
  onFileClick(file: ChatFileRef): void;
  onSubmitEdit(messageId: string): void;
}
