import { useLayoutEffect } from "react";
import type { ModalPanel } from "#shared/types/overlay.ts";
import { Modal } from "../../components/modal/modal.tsx";
import { contentCallbacks, type FrameProps } from "./frame-props.ts";

/** A dialog; the page below does not scroll while it is shown. */
export function ModalPanelFrame({ spec, panels, Content }: FrameProps<ModalPanel>) {
  const callbacks = contentCallbacks(spec, panels);

  useLayoutEffect(() => {
    const { style } = document.body;
    const overflow = style.overflow;
    style.overflow = "hidden";
    return () => {
      style.overflow = overflow;
    };
  }, []);

  return (
    <Modal
      onClose={callbacks.onDismiss}
      maxWidth={spec.maxWidth}
      stageHeight={spec.stageHeight}
      dimBackground={spec.dimBackground}
      pinTop={spec.pinTop}
      placement={spec.placement}
      overflow={spec.overflow}
      surface={spec.surface}
      zIndex={spec.zIndex}
      focusOnOpen={spec.focusOnOpen}
    >
      <Content {...spec.contentProps} {...callbacks} />
    </Modal>
  );
}
