import type { PostToHost, PreviewPageBox } from "./preview-messages.ts";

/**
 * Tells the host how high the document is and where its pages lie, whenever that changes. Answers how
 * many pages there are, and whether the host shows them as a stack, which it scrolls itself.
 */
export function reportSize(post: PostToHost, findPageBoxes: () => HTMLElement[], gap: number) {
  /** A document that never rests is measured in a hundredth of the time, yet once a second. */
  const restAfter = (workMs: number) => Math.min(1_000, workMs * 100);
  const { documentElement: root } = document;
  let pages: PreviewPageBox[] = [];
  let hasStackedPages = false;
  let isSettled = false;
  let lastReport = "";
  let restUntil = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const heightNow = (): number => {
    const { body, scrollingElement } = document;
    // What is fixed or floats gives the body no height. Before its scripts have run, a page may just be empty.
    if (!body.offsetHeight) return isSettled ? (scrollingElement ?? root).scrollHeight : 0;
    // Only a root that grows with its content knows the margins of that.
    const given = root.computedStyleMap?.();
    const isGrown = ["height", "min-height"].every((name) =>
      /^(auto|fit-content|0px)$/.test(String(given?.get(name))),
    );
    return isGrown ? root.offsetHeight : body.offsetHeight;
  };

  /** Without a doctype, root and body fill the window, whatever they hold, unless their style forbids it. */
  const measureHeight = (): number => {
    root.toggleAttribute("data-tovane-measured", document.compatMode === "BackCompat");
    const height = heightNow();
    root.removeAttribute("data-tovane-measured");
    return height;
  };

  /** A page without a background was drawn on that of the document, which the stack does not show. */
  const markAsStack = (boxes: HTMLElement[]) => {
    if (boxes.length < 2) {
      root.removeAttribute("data-tovane-multipage");
      return;
    }
    if (!root.hasAttribute("data-tovane-multipage")) {
      const painted = [document.body, root]
        .map((element) => getComputedStyle(element))
        .find((style) => style.backgroundImage !== "none" || !/, 0\)$/.test(style.backgroundColor));
      if (painted) root.style.setProperty("--tovane-page-background", painted.background);
      root.setAttribute("data-tovane-multipage", "1");
    }
    for (const box of boxes) {
      const margin = box === boxes.at(-1) ? "0px" : `${gap}px`;
      box.setAttribute("data-tovane-page", "");
      box.style.setProperty("margin-bottom", margin, "important");
    }
  };

  const report = () => {
    clearTimeout(timer);
    timer = undefined;
    if (!document.body) return;
    mutations.disconnect();
    const startedAt = performance.now();
    const boxes = findPageBoxes();
    markAsStack(boxes);
    pages = boxes.map((box) => {
      const { top, height, width } = box.getBoundingClientRect();
      return {
        top: Math.round(top + scrollY),
        height: Math.round(height),
        width: Math.round(width),
      };
    });
    const size = {
      __tovane_height: measureHeight(),
      __tovane_pages: pages.length ? pages : null,
    };
    const text = JSON.stringify(size);
    if (size.__tovane_height && text !== lastReport) {
      lastReport = text;
      post(size);
    }
    mutations.observe(document.body, { childList: true, subtree: true, attributes: true });
    const endedAt = performance.now();
    restUntil = endedAt + restAfter(endedAt - startedAt);
  };

  const reportSoon = () => {
    timer ??= setTimeout(report, restUntil - performance.now());
  };
  // Until the next report one change is as good as thousands, and noting each would cost frames.
  const mutations = new MutationObserver(() => {
    mutations.disconnect();
    reportSoon();
  });

  const start = () => {
    new ResizeObserver(reportSoon).observe(document.body);
    report();
  };
  if (document.body) start();
  else addEventListener("DOMContentLoaded", start);
  // A frame out of sight is not laid out by itself, and would tell nothing.
  for (const delay of [100, 500]) setTimeout(report, delay);
  const settle = () => {
    isSettled = true;
    report();
  };
  addEventListener("load", () => {
    report();
    setTimeout(settle, 500);
  });
  // Some pages wait for ever for something that they could do without.
  setTimeout(settle, 5_000);

  addEventListener("message", ({ data, source }) => {
    if (source !== parent || data?.type !== "tovane-preview-gutter" || !(data.gap > 0)) return;
    gap = data.gap;
    hasStackedPages = true;
    lastReport = "";
    report();
  });

  return () => ({ count: pages.length, isScrolledByHost: hasStackedPages && pages.length > 1 });
}
