import { Slot } from "radix-ui/slot";
import { type PointerEvent, type ReactElement, useEffect, useRef, useState } from "react";
import type { LinkChipView } from "#shared/runtime/conversation/links/link-chip-view.ts";
import { previewsOf } from "#shared/runtime/files/previews/file-previews.ts";
import { runtime } from "../../runtime.ts";
import { onDemand } from "../on-demand.tsx";

const CHIP_HOVER_OPEN_DELAY_MS = 220;
const CHIP_HOVER_CLOSE_DELAY_MS = 80;

const LinkHoverCard = onDemand(
  async () => (await import("./link-hover-card.tsx")).LinkHoverCard,
  () => true,
);

interface LinkHoverPreviewProps {
  url: string;
  /** What is known of an outside page; without it the file's preview is loaded. */
  preview?: LinkChipView;
  /** The trigger, which takes a reference and the handlers of the pointer. */
  children: ReactElement;
}

export function LinkHoverPreview({ url, preview, children }: LinkHoverPreviewProps) {
  const [isOpen, setOpen] = useState(false);
  const trigger = useRef<HTMLElement>(null);
  const delay = useRef<number>(undefined);
  useEffect(() => () => clearTimeout(delay.current), []);

  const openSoon = () => {
    clearTimeout(delay.current);
    delay.current = window.setTimeout(() => {
      if (!preview) void previewsOf(runtime).loadPreview(url);
      setOpen(true);
    }, CHIP_HOVER_OPEN_DELAY_MS);
  };
  // The pointer may be on its way between the link and its card.
  const closeSoon = () => {
    clearTimeout(delay.current);
    delay.current = window.setTimeout(() => setOpen(false), CHIP_HOVER_CLOSE_DELAY_MS);
  };
  // Who follows the link needs no card, which would come to lie over the next one.
  const closeNow = () => {
    clearTimeout(delay.current);
    setOpen(false);
  };
  const pointerHandlers = {
    onPointerEnter: ({ pointerType }: PointerEvent) => pointerType === "touch" || openSoon(),
    onPointerLeave: closeSoon,
  };

  return (
    <>
      <Slot
        ref={trigger}
        {...pointerHandlers}
        onPointerDown={closeNow}
        onFocus={({ target }) => target.matches(":focus-visible") && openSoon()}
        onBlur={closeSoon}
      >
        {children}
      </Slot>
      {isOpen && (
        <LinkHoverCard
          url={url}
          preview={preview}
          trigger={trigger}
          onDismiss={closeNow}
          {...pointerHandlers}
        />
      )}
    </>
  );
}
