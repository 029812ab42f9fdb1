import { observer } from "mobx-react-lite";
import { useMemo } from "react";
import type { RenderBlock } from "#shared/runtime/thread/display/blocks/render-block.ts";
import type { ThreadTab } from "#shared/runtime/thread/tab/thread-tab.ts";
import type { Thread } from "#shared/runtime/thread/thread.ts";
import type { ChatFileRef } from "#shared/types/chat.ts";
import { ThreadChromeBanner } from "../chips/thread-chrome-banner.tsx";
import { MessageBlockRow } from "../frames/message-block-row.tsx";
import { ThreadScroller } from "../scroller/thread-scroller.tsx";
import { useFind } from "./use-find.ts";

interface ThreadTranscriptProps {
  tab: ThreadTab;
  thread: Thread;
  onSubmitEdit(messageId: string): void;
}

/** The scroller with its frames, and with the message that it is to show. */
export const ThreadTranscript = observer(function ThreadTranscript({
  tab,
  thread,
  onSubmitEdit,
}: ThreadTranscriptProps) {
  const scrolling = useFind(tab, thread);
  const renderRow = useMemo(() => {
    const frame = {
      store: thread,
      tab,
      onSubmitEdit,
      onImageClick: (url: string) => thread.display.openPreviewUrl(url),
      onFileClick: (file: ChatFileRef) => thread.display.openPreviewFile(file),
    };
    return (block: RenderBlock) => <MessageBlockRow block={block} {...frame} />;
  }, [tab, thread, onSubmitEdit]);

  return (
    <ThreadScroller
      store={thread}
      renderRow={renderRow}
      header={<ThreadChromeBanner chrome={thread.display.chrome} />}
      {...scrolling}
    />
  );
});
