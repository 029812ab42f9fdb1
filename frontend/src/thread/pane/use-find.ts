import { t } from "@lingui/core/macro";
import { useRef } from "react";
import type { ThreadTab } from "#shared/runtime/thread/tab/thread-tab.ts";
import type { Thread } from "#shared/runtime/thread/thread.ts";
import { useFindBar } from "../../components/find/use-find-bar.ts";

/** The keys and the place of the find bar. Answers, to an observer, where the scroller is to go. */
export function useFind(tab: ThreadTab, thread: Thread) {
  const scrollRef = useRef<HTMLDivElement>(null);
  useFindBar(tab, {
    boxRef: scrollRef,
    name: t`Find in thread`,
    takesKeys: () => thread.takesKeys,
    isShown: thread.isShown,
  });

  const hit = tab.findStore?.activeResult;
  return {
    scrollRef,
    target: hit ?? { messageId: tab.scrollToMessageId, segmentId: tab.scrollToSegmentId },
    findActiveKey: hit?.key,
    onScrollComplete: () => tab.scrollTo({}),
  };
}
