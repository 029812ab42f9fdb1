import { t } from "@lingui/core/macro";
import { useEffect, useRef } from "react";
import type { ThreadTab } from "#shared/runtime/thread/tab/thread-tab.ts";
import type { Thread } from "#shared/runtime/thread/thread.ts";
import { useShortcuts } from "../../components/shortcut/use-shortcut.ts";

/** The keys and the place of the find bar. Answers, to an observer, where the scroller is to go. */
export function useFind(tab: ThreadTab, thread: Thread) {
  const scrollRef = useRef<HTMLDivElement>(null);
  const open = () => {
    if (!thread.takesKeys) return false;
    if (scrollRef.current) tab.openFind(rectOf(scrollRef.current));
    return true;
  };
  const step = (direction: "next" | "prev") => () => {
    if (!tab.find.query) return false;
    tab.find[direction]();
    return true;
  };
  useShortcuts(
    {
      "mod+f": { handler: open, name: t`Find in thread` },
      "mod+g": { handler: step("next"), name: t`Find next` },
      "mod+shift+g": { handler: step("prev"), name: t`Find previous` },
    },
    { global: true, priority: 10 },
    [tab, thread],
  );

  const showsBar = tab.find.open && thread.isShown;
  useEffect(() => {
    const box = scrollRef.current;
    if (!showsBar || !box) return tab.closeFind();
    const sizes = new ResizeObserver(() => tab.repositionFind(rectOf(box)));
    sizes.observe(box);
    sizes.observe(document.documentElement);
    return () => sizes.disconnect();
  }, [tab, showsBar]);
  useEffect(() => {
    tab.measureFindAnchor = () => (scrollRef.current ? rectOf(scrollRef.current) : undefined);
    return () => tab.closeFind();
  }, [tab]);

  const hit = tab.findStore?.activeResult;
  return {
    scrollRef,
    target: hit ?? { messageId: tab.scrollToMessageId, segmentId: tab.scrollToSegmentId },
    findActiveKey: hit?.key,
    onScrollComplete: () => tab.scrollTo({}),
  };
}

function rectOf(element: Element) {
  const { x, y, width, height } = element.getBoundingClientRect();
  return { x, y, width, height };
}
