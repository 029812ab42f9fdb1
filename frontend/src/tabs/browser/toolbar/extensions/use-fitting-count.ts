import { type RefObject, useLayoutEffect, useState } from "react";

/** How many of these buttons the toolbar has room for. It shows all of them first, and then ever fewer. */
export function useFittingCount(total: number, inToolbar: RefObject<Element | null>): number {
  // A new object has it measured again, also when the count stays.
  const [{ count }, setTried] = useState({ count: total });
  const findToolbar = () => inToolbar.current?.closest("[data-browser-toolbar]");

  // biome-ignore lint/correctness/useExhaustiveDependencies: the toolbar is that of the tab, and stays
  useLayoutEffect(() => {
    const toolbar = total > 0 && findToolbar();
    if (!toolbar) return;
    const observer = new ResizeObserver(() => setTried({ count: total }));
    observer.observe(toolbar);
    return () => observer.disconnect();
  }, [total]);

  useLayoutEffect(() => {
    const toolbar = count > 0 && findToolbar();
    if (toolbar && toolbar.scrollWidth > toolbar.clientWidth + 1) setTried({ count: count - 1 });
  });
  return Math.min(count, total);
}
