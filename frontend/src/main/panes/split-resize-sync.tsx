/*
 * Renders nothing, but runs a SplitResizeWidget for as long as web content is in a pane and the
 * work area shows its tab without being maximized. Changes of size and window events ask for a
 * measurement, which gives the widget the workspace's rectangle and the middle of the divider.
 * Drags go from the widget straight to the container behind "dragRef".
 */
import { observer } from "mobx-react-lite";
import { type RefObject, useEffect } from "react";
import type { ResizableContainerHandle } from "../../components/resizable/resizable-container.tsx";
import { runtime } from "../../runtime.ts";
import { SplitResizeWidget } from "./split-resize-widget.ts";

/** Keeps the divider's handle above the native views beside it. */
export const SplitResizeSync = observer(function SplitResizeSync(props: {
  dragRef: RefObject<ResizableContainerHandle | null>;
}) {
  const { dragRef } = props;
  const { panes } = runtime;
  const { activeTab, maximized } = panes.work;
  const isShown = panes.isTabShown(activeTab?.id ?? null) && !maximized;
  const isNeeded = panes.hasWebContentInAnyPane && isShown;

  useEffect(() => {
    if (!isNeeded) return;
    let frame = 0;
    // Both are functions so that the ref is read at each use, and because "measureSoon" is only
    // defined further down.
    const widget = new SplitResizeWidget(
      () => dragRef.current,
      () => measureSoon(),
    );
    const measure = () => {
      const area = document.querySelector("[data-workspace]")?.getBoundingClientRect();
      const divider = findDivider()?.getBoundingClientRect();
      // A divider at 500 that is 8 wide gives 504. Without a divider or an area of some size there
      // is no place to put the handle.
      if (area?.width && area.height && divider)
        widget.sync(area, divider.left + divider.width / 2);
      else widget.hide();
    };
    const measureSoon = () => {
      // However many events come within a frame, only the last request is left to measure.
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(measure);
    };

    const sizes = new ResizeObserver(measureSoon);
    for (const element of [
      document.querySelector("[data-workspace]"),
      findDivider()?.parentElement,
    ]) {
      if (element) sizes.observe(element);
    }
    // The observer above tells only of sizes. Changes of place alone have to come by these events.
    const moves = ["resize", "tovane:webcontents-layout-sync"];
    for (const type of moves) window.addEventListener(type, measureSoon);
    measureSoon();
    // The pending frame goes first: a measurement after the widget's disposal would open it again.
    return () => {
      cancelAnimationFrame(frame);
      sizes.disconnect();
      for (const type of moves) window.removeEventListener(type, measureSoon);
      widget.dispose();
    };
  }, [isNeeded, dragRef]);
  return null;
});

const findDivider = () => document.querySelector("[data-chat-work-divider]");
